/** By project and thread: the Assignment draft that is being written or can be tried again. */
export const DRAFTS_FOLDER = 'assignment-drafts';
/** By project and thread: the messages that wait for a coordinator's next free moment. */
export const HANDOFFS_FOLDER = 'coordinator-handoffs';
