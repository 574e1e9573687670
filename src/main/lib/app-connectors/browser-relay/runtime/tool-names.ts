/** The user is not asked before these. What the extension says about its tools does not count. */
export const readingTools = ['list_tabs', 'get_page_text', 'read_page', 'find', 'screenshot'];

/** Tells the host what an action does, so that the user can decide about it. Agents do not see it. */
export const describeActionTool = 'describe_action';
