// @ts-nocheck
// resources/agent-extensions/src/vell-desktop-next-steps.ts
var MAX_STEPS = 3;
/** Lets the agent offer prompts for the next turn; the chat shows them as buttons. */
function nextSteps(agent) {
	agent.instruct(() => `When your work on a prompt is done and useful follow-ups come to mind, offer up to ${MAX_STEPS} of them with the tool suggest_next_steps.`);
	agent.registerTool({
		name: "suggest_next_steps",
		description: "Offers the user prompts for the next turn, as buttons under your answer.",
		parameters: {
			type: "object",
			required: ["steps"],
			properties: { steps: {
				type: "array",
				minItems: 1,
				maxItems: MAX_STEPS,
				items: {
					type: "object",
					required: ["label", "prompt"],
					properties: {
						label: {
							type: "string",
							description: "Text of the button, at most 60 characters"
						},
						prompt: {
							type: "string",
							description: "The prompt it puts into the input box"
						}
					}
				}
			} }
		},
		async run({ steps }) {
			const isText = (value) => typeof value === "string" && value.trim() !== "";
			if (!Array.isArray(steps) || steps.length === 0) throw new Error("Give at least one step");
			if (!steps.every((step) => isText(step?.label) && isText(step?.prompt))) throw new Error("Every step needs a label and a prompt");
			return "The user sees the suggestions. End your turn now.";
		}
	});
}
export { nextSteps as default };
