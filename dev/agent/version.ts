/**
 * Holds the version in one constant for importers to share.
 */
export const VERSION = '0.1.0'
