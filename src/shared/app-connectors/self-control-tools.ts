/** The name of the connector that lets agents operate the application. It begins the names of its tools. */
export const selfControlConnectorName = 'nk';

export const selfControlTools = { query: 'query', action: 'action' } as const;

/** The document that shows an agent's change in the conversation. */
export const RESULT_VIEW_URI = 'ui://nk/result.html';
