/**
 * Turns the name of a tool without a title into words: "search_messages" becomes "Search messages". The prefix of the
 * tools for Microsoft 365 is left out, because the connector's name is shown too.
 */
export function titleOfTool(name: string): string {
  const words = name.replace(/^ms_/, '').replaceAll(/[_-]+/g, ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
