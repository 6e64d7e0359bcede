// @ts-nocheck
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
// resources/agent-extensions/src/files.ts
/** The object a file holds, or null while there is none that can be read. */
function readJson(path) {
	try {
		const value = JSON.parse(readFileSync(path, "utf8"));
		return value && typeof value === "object" ? value : null;
	} catch {
		return null;
	}
}
/** The application reads a file as soon as it sees it, so it has to appear whole. */
function writeJson(path, value) {
	const temporary = `${path}.${process.pid}.tmp`;
	mkdirSync(dirname(path), { recursive: true });
	writeFileSync(temporary, `${JSON.stringify(value, null, 2)}\n`);
	renameSync(temporary, path);
}
// resources/agent-extensions/src/vell-desktop-ask-user.ts
var LONGEST_WAIT_MS = 6e5;
var POLL_MS = 200;
var MAX_OPTIONS = 6;
var DISMISSED = "The user dismissed the question. Go on without an answer, or stop here.";
var UNANSWERED = "The user did not answer in time. Go on without an answer, or stop here.";
/** The application drops a question that breaks its rules without a word: say here what is wrong. */
function checkQuestion({ question, options, recommended }) {
	if (typeof question !== "string" || !question.trim()) throw new Error("The question is empty");
	const labels = (Array.isArray(options) ? options : []).flatMap((option) => {
		return (typeof option?.label === "string" ? option.label.trim().toLowerCase() : "") || [];
	});
	const offered = [...new Set(labels)].slice(0, MAX_OPTIONS);
	if (offered.length < 2) throw new Error("Offer at least two different options");
	const choice = typeof recommended === "string" ? recommended.trim().toLowerCase() : "";
	if (choice && !offered.includes(choice)) throw new Error("The recommended option is not among the options");
}
function describe(answer) {
	const selected = Array.isArray(answer.selected) ? answer.selected : [];
	const lines = [];
	if (selected.length > 0) lines.push(`The user chose: ${selected.join(", ")}`);
	if (typeof answer.other === "string" && answer.other) lines.push(`The user wrote: ${answer.other}`);
	return lines.join("\n");
}
async function waitForAnswer(request, response, signal) {
	const end = Date.now() + LONGEST_WAIT_MS;
	while (Date.now() < end) {
		const answer = readJson(response);
		if (answer) return describe(answer);
		if (!existsSync(request)) return DISMISSED;
		await setTimeout(POLL_MS, void 0, { signal });
	}
	return UNANSWERED;
}
async function ask(input, context) {
	const folder = process.env.VELL_DESKTOP_ASK_USER_DIR;
	if (!folder) throw new Error("Nobody is there to answer");
	checkQuestion(input);
	const id = randomUUID();
	const request = join(folder, `${id}.request.json`);
	const response = join(folder, `${id}.response.json`);
	const { question, options, multiSelect, recommended, timeoutSeconds } = input;
	writeJson(request, {
		id,
		question,
		options,
		multiSelect: multiSelect === true,
		recommended,
		timeoutSeconds,
		sessionFile: context.sessionFile ?? void 0,
		createdAt: (/* @__PURE__ */ new Date()).toISOString()
	});
	try {
		return await waitForAnswer(request, response, context.signal);
	} finally {
		rmSync(request, { force: true });
		rmSync(response, { force: true });
	}
}
/** Lets the agent put a multiple-choice question to the user and wait for the answer. */
function askUser(agent) {
	agent.registerTool({
		name: "ask_user",
		description: "Asks the user to choose when a decision is theirs to take. Waits up to 10 minutes for the answer.",
		parameters: {
			type: "object",
			required: ["question", "options"],
			properties: {
				question: { type: "string" },
				options: {
					type: "array",
					minItems: 2,
					maxItems: MAX_OPTIONS,
					items: {
						type: "object",
						required: ["label"],
						properties: {
							label: { type: "string" },
							description: { type: "string" }
						}
					}
				},
				multiSelect: {
					type: "boolean",
					description: "Whether several options may be chosen"
				},
				recommended: {
					type: "string",
					description: "Label of the option you would take"
				},
				timeoutSeconds: {
					type: "number",
					description: "After this time the recommended option is taken (5 to 600)"
				}
			}
		},
		run: ask
	});
}
export { askUser as default };
