// @ts-nocheck
import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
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
// resources/agent-extensions/src/vell-desktop-team.ts
var LONGEST_WAIT_MS = 3e4;
var POLL_MS = 100;
/** The teammates that run for a session right now. */
function readRoster({ sessionId }) {
	const folder = process.env.VELL_DESKTOP_TEAM_DIR;
	const name = sessionId.replace(/[^A-Za-z0-9._-]/g, "_").slice(0, 128) || "session";
	const roster = folder ? readJson(join(folder, `${name}.json`)) : null;
	return roster?.version === 1 && Array.isArray(roster.members) ? roster : null;
}
function requireRoster(context) {
	const roster = readRoster(context);
	if (!roster) throw new Error("No team is running for this session");
	return roster;
}
async function requestChain(input, context) {
	const { teamId } = requireRoster(context);
	const folder = process.env.VELL_DESKTOP_TEAM_CHAIN_DIR;
	if (!folder) throw new Error("The application takes no tasks for the team");
	const id = randomUUID();
	const { tasks, onlyAssignee } = input;
	const request = join(folder, `${id}.request.json`);
	const response = join(folder, `${id}.response.json`);
	writeJson(request, {
		version: 1,
		id,
		sessionId: context.sessionId,
		teamId,
		tasks,
		onlyAssignee
	});
	try {
		const answer = await waitFor(response, context.signal);
		if (!answer) throw new Error("The application did not take the tasks. Each needs a subject, a description and an assignee.");
		if (answer.ok !== true) throw new Error(String(answer.error));
		return `The team has its tasks:\n${answer.tasks.map((task) => `#${task.id} ${task.owner}: ${task.subject}`).join("\n")}\nEnd your turn now.`;
	} finally {
		rmSync(request, { force: true });
		rmSync(response, { force: true });
	}
}
async function waitFor(path, signal) {
	const end = Date.now() + LONGEST_WAIT_MS;
	while (Date.now() < end) {
		const answer = readJson(path);
		if (answer) return answer;
		await setTimeout(POLL_MS, void 0, { signal });
	}
	return null;
}
async function readInbox(_input, context) {
	const { teamDir } = requireRoster(context);
	const inbox = readJson(join(teamDir, "mailboxes", "team", "inboxes", "team-lead.json"));
	return (Array.isArray(inbox) ? inbox : []).filter(({ from, text }) => from !== "team-lead" && typeof text === "string").map(({ from, timestamp, text }) => `${from} (${timestamp}):\n${text}`).join("\n\n") || "No teammate has reported yet.";
}
/** Lets the agent of a session lead the team that runs for it. */
function team(agent) {
	agent.instruct((context) => {
		const members = readRoster(context)?.members;
		if (!members) return void 0;
		return `You lead a team. Your running teammates, in roster order:\n${members.map(({ name, roleName }) => `- ${name} (${roleName})`).join("\n")}`;
	});
	agent.registerTool({
		name: "team_task_chain",
		description: "Hands the running team its tasks, in order, each to one teammate.",
		parameters: {
			type: "object",
			required: ["tasks"],
			properties: {
				tasks: {
					type: "array",
					minItems: 1,
					maxItems: 32,
					items: {
						type: "object",
						required: [
							"subject",
							"description",
							"assignee"
						],
						properties: {
							subject: { type: "string" },
							description: { type: "string" },
							assignee: {
								type: "string",
								description: "Name of a running teammate"
							}
						}
					}
				},
				onlyAssignee: {
					type: "string",
					description: "Set when the user gave the whole work to this one teammate"
				}
			}
		},
		run: requestChain
	});
	agent.registerTool({
		name: "team_inbox",
		description: "Reads what the teammates reported to you.",
		parameters: {
			type: "object",
			properties: {}
		},
		run: readInbox
	});
}
export { team as default };
