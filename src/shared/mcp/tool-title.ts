/** Turns the name of a tool without a title into words: "search_messages" becomes "Search messages". */
export function titleOfTool(name: string): string {
  const words = name.replaceAll(/[_-]+/g, ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
