import { cutLine } from '#shared/chat-session/show-approval.ts';

const maxLength = 60;

/**
 * Turns the name of a tool without a title into words: "search_messages" becomes "Search messages". The prefix of the
 * tools for Microsoft 365 is left out, because the connector's name is shown too. No name can be taken for the text around it.
 */
export function titleOfTool(name: string): string {
  const words = name.replace(/^ms_/, '').replaceAll(/[^\p{L}\p{M}\p{N}]+/gu, ' ');
  const title = cutLine(words, maxLength);
  return title.charAt(0).toUpperCase() + title.slice(1);
}
