/** Of what a commit takes and the field for it accepts. */
export const MAX_COMMIT_MESSAGE_LENGTH = 10_000
