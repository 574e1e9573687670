/** Tells the model about connectors. It belongs in the system prompt. */
export const connectorsPromptSentence =
  'The user can connect services such as mail or calendars under Add-ons, Connectors; prefer their tools for work ' +
  'in those services. If you have `nuvikwork_mcp_tool_search`, use it before you say that you cannot do something. ' +
  'If no tool fits, tell the user that they can add a connector.';
