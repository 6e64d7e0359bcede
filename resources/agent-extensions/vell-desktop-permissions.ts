// @ts-nocheck
import { basename, dirname, join, relative, resolve } from "node:path";
import { readFileSync, realpathSync } from "node:fs";
// resources/agent-extensions/src/permission-decision.ts
var LOOKING = /* @__PURE__ */ new Set([
	"read",
	"grep",
	"find",
	"ls",
	"glob"
]);
/** They reach nobody but the user and the team that the user started. */
var TALKING = /* @__PURE__ */ new Set([
	"ask_user",
	"suggest_next_steps",
	"team_inbox",
	"team_task_chain"
]);
var EDITING = /* @__PURE__ */ new Set(["edit", "write"]);
var LOOKING_COMMAND = /^(?:ls|pwd|cat|head|tail|wc|grep|stat|du|df|whoami|uname|which|echo)(?:\s|$)/;
/** In plain characters only, since a quoted or expanded word could be an option that writes. */
var LOOKING_GIT = /^git (?:status|log|diff|show)(?!.* --(?:ou|ext))(?: [\w./:@^~=,+%-]+)*$/;
/** Whether a pattern, in which `*` stands for any text, covers all of a text. */
function matchesPattern(pattern, text) {
	const [first = "", ...rest] = pattern.split("*");
	const last = rest.pop();
	if (last === void 0) return text === pattern;
	if (!text.startsWith(first)) return false;
	let position = first.length;
	for (const piece of rest) {
		const found = text.indexOf(piece, position);
		if (found < 0) return false;
		position = found + piece.length;
	}
	return text.length - last.length >= position && text.endsWith(last);
}
var forTool = (tool) => (rule) => matchesPattern(rule.tool.trim().toLowerCase(), tool.toLowerCase());
var coversAll = ({ match }) => !match || match === "*";
function isDenied(rule, subject) {
	const pattern = rule.match?.toLowerCase() ?? "";
	return coversAll(rule) || subject.denyForms.some((form) => matchesPattern(pattern, form.toLowerCase()));
}
function isAllowed(rules, subject) {
	if (rules.some((rule) => coversAll(rule) || rule.match === subject.text)) return true;
	if (subject.opaque || subject.allowForms.length === 0) return false;
	return subject.allowForms.every((forms) => rules.some((rule) => forms.some((form) => matchesPattern(rule.match ?? "", form))));
}
function onlyLooks({ opaque, allowForms }) {
	const parts = allowForms.flat();
	return !opaque && parts.length > 0 && parts.every((part) => LOOKING_COMMAND.test(part) || LOOKING_GIT.test(part));
}
/** What the mode says where no rule does. A tool or a mode it doesn't know leads to a question. */
function byMode(mode, tool, subject) {
	if (mode === "trusted") return "allow";
	if (LOOKING.has(tool) || TALKING.has(tool)) return "allow";
	if (mode === "plan-readonly") return "deny";
	if (mode === "ask-commands" && EDITING.has(tool)) return "allow";
	if (mode === "ask-edits" && tool === "bash" && onlyLooks(subject)) return "allow";
	return "ask";
}
function decide(mode, rules, tool, subject) {
	const applying = rules.filter(forTool(tool));
	const withAction = (action) => applying.filter((rule) => rule.action === action);
	if (withAction("deny").some((rule) => isDenied(rule, subject))) return "deny";
	if (isAllowed(withAction("allow"), subject)) return "allow";
	return byMode(mode, tool, subject);
}
var PERMISSION_RULES_FILE_NAME = "permission-rules.json";
var WORKSPACE_RULES_DIR_NAME = ".vell-desktop";
var FILE_KEYS = ["version", "rules"];
var RULE_KEYS = [
	"action",
	"tool",
	"match"
];
function isRecord(value) {
	return typeof value === "object" && value !== null && !Array.isArray(value);
}
function unknownKey(record, known) {
	return Object.keys(record).find((key) => !known.includes(key));
}
function validateRule(rule, number) {
	if (!isRecord(rule)) throw new Error(`rule ${number} must be an object`);
	const extra = unknownKey(rule, RULE_KEYS);
	if (extra !== void 0) throw new Error(`unknown key "${extra}" in rule ${number}`);
	const { action, tool, match } = rule;
	if (action !== "allow" && action !== "deny") throw new Error(`rule ${number}: action must be "allow" or "deny"`);
	if (typeof tool !== "string" || !tool) throw new Error(`rule ${number}: tool must be a non-empty string`);
	if (!("match" in rule)) return {
		action,
		tool
	};
	if (typeof match !== "string") throw new Error(`rule ${number}: match must be a string`);
	return {
		action,
		tool,
		match
	};
}
/** A copy of the content of a rules file with nothing but what belongs there; fails on the rest. */
function validatePermissionRulesFile(data) {
	if (!isRecord(data)) throw new Error("permission rules must be a JSON object");
	const extra = unknownKey(data, FILE_KEYS);
	if (extra !== void 0) throw new Error(`unknown key "${extra}" in permission rules file`);
	if (data.version !== 1) throw new Error("unsupported permission rules version (expected 1)");
	if (!Array.isArray(data.rules)) throw new Error("\"rules\" must be an array");
	return {
		version: 1,
		rules: data.rules.map((rule, index) => validateRule(rule, index + 1))
	};
}
// resources/agent-extensions/src/permission-rule-files.ts
function ruleFiles(cwd) {
	return {
		global: process.env.VELL_DESKTOP_PERMISSION_RULES_PATH,
		workspace: join(cwd, WORKSPACE_RULES_DIR_NAME, PERMISSION_RULES_FILE_NAME)
	};
}
/** No file means no rules; a file that can't be understood is an error, never an empty list. */
function readRules(path) {
	if (!path) return [];
	try {
		return validatePermissionRulesFile(JSON.parse(readFileSync(path, "utf8"))).rules;
	} catch (error) {
		if (error.code === "ENOENT") return [];
		throw new Error(`${path}: ${error instanceof Error ? error.message : error}`);
	}
}
/** The rules in force. What a workspace allows counts only once the user trusts it. */
function readEffectiveRules(cwd) {
	const files = ruleFiles(cwd);
	const trusted = process.env.VELL_DESKTOP_WORKSPACE_TRUSTED === "1";
	const ofWorkspace = readRules(files.workspace);
	return [...readRules(files.global), ...ofWorkspace.filter((rule) => trusted || rule.action === "deny")];
}
// resources/agent-extensions/src/permission-subject.ts
var COMMAND_KEYS = [
	"command",
	"cmd",
	"script"
];
var PATH_KEYS = [
	"path",
	"file",
	"filename",
	"file_path",
	"filepath"
];
function textsOf(input, keys) {
	return keys.flatMap((key) => typeof input[key] === "string" ? [input[key]] : []);
}
/** The file that a path leads to in the end, links followed as far as there are folders. */
function realTarget(path) {
	try {
		return realpathSync(path);
	} catch {
		const parent = dirname(path);
		return parent === path ? path : join(realTarget(parent), basename(path));
	}
}
var slashes = (path) => process.platform === "win32" ? path.replaceAll("\\", "/") : path;
function pathSubject(paths, cwd) {
	const targets = paths.map((path) => {
		const target = realTarget(resolve(cwd, path));
		return [relative(realTarget(cwd), target) || ".", target].map(slashes);
	});
	const asNamed = paths.flatMap((path) => [
		path,
		resolve(cwd, path),
		relative(cwd, resolve(cwd, path))
	]);
	return {
		text: paths.join("\n"),
		kind: "path",
		denyForms: [...targets.flat(), ...asNamed.map(slashes)],
		allowForms: targets,
		opaque: false
	};
}
/**
* A command line is taken apart wherever another command may begin, quoted or not: one part too
* many only leads to a question.
*/
function commandSubject(command) {
	const split = (separators) => command.split(separators).flatMap((part) => part.trim() || []);
	return {
		text: command,
		kind: "command",
		denyForms: [command.trim(), ...split(/[;&|\n\r(){}`]/)],
		allowForms: split(/[;&|\n\r]/).map((part) => [part]),
		opaque: /[`<>]|\$\(/.test(command)
	};
}
function subjectOf(input, cwd) {
	const commands = textsOf(input, COMMAND_KEYS);
	if (commands.length > 0) return commandSubject(commands.join("\n"));
	const paths = textsOf(input, PATH_KEYS);
	if (paths.length > 0) return pathSubject(paths, cwd);
	const text = JSON.stringify(input);
	return {
		text,
		kind: "input",
		denyForms: [text],
		allowForms: [[text]],
		opaque: false
	};
}
var permissions_default = { prompt: {
	"body": "{{agent}} wants to run the {{tool}} tool.",
	"command": "Command:\n{{command}}",
	"target": "Target: {{path}}",
	"title": "Allow {{tool}}?"
} };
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
// resources/agent-extensions/src/texts.ts
/** A text of the approval prompt in the user's language, else in English. */
function text(key, values) {
	const folder = process.env.VELL_DESKTOP_LOCALES_DIR;
	const language = process.env.VELL_DESKTOP_LANGUAGE || "en";
	const translated = (folder ? readJson(join(folder, `${language}.json`)) : null)?.[`permissions.prompt.${key}`];
	return (typeof translated === "string" ? translated : permissions_default.prompt[key]).replace(/\{\{(\w+)\}\}/g, (_, name) => values[name] ?? "");
}
function promptText(tool, subject) {
	const agent = process.env.VELL_DESKTOP_AGENT_LABEL || "Vell";
	return {
		title: text("title", { tool }),
		message: `${text("body", {
			agent,
			tool
		})}\n\n${{
			command: () => text("command", { command: subject.text }),
			path: () => text("target", { path: subject.text }),
			input: () => subject.text
		}[subject.kind]()}`
	};
}
// resources/agent-extensions/src/vell-desktop-permissions.ts
var REFUSED = "The user did not allow this. Ask how to go on, or find another way.";
var DENIED = "The permission rules or the permission mode of the user forbid this.";
var NOBODY = "This needs the consent of the user, and nobody is there to ask.";
/** An agent that could write its own rules would need no consent for anything. */
function changesRules(tool, subject, cwd) {
	if (subject.kind !== "path" || !["edit", "write"].includes(tool)) return false;
	const targets = subject.allowForms.flat();
	return Object.values(ruleFiles(cwd)).flatMap((file) => file || []).some((file) => targets.includes(slashes(realTarget(resolve(file)))));
}
function judge({ name, input }, cwd) {
	const mode = process.env.VELL_DESKTOP_PERMISSION_MODE;
	const subject = subjectOf(input, cwd);
	try {
		const verdict = decide(mode, readEffectiveRules(cwd), name, subject);
		return { verdict: verdict === "allow" && mode !== "trusted" && changesRules(name, subject, cwd) ? "ask" : verdict };
	} catch (error) {
		const verdict = mode === "plan-readonly" ? decide(mode, [], name, subject) : "ask";
		return {
			verdict: verdict === "allow" ? "ask" : verdict,
			reason: String(error)
		};
	}
}
async function check(call, context) {
	const { verdict, reason } = judge(call, context.cwd);
	if (verdict === "allow") return void 0;
	if (verdict === "deny") return DENIED;
	if (!context.ui) return NOBODY;
	const { title, message } = promptText(call.name, subjectOf(call.input, context.cwd));
	const body = reason ? `${message}\n\n${reason}` : message;
	return await context.ui.confirm(title, body) ? void 0 : REFUSED;
}
/** Holds every tool call against the user's permission mode and rules. */
function permissions(agent) {
	agent.beforeTool(check);
}
export { permissions as default };
