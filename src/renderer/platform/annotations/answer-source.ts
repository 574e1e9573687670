import type { PreviewSource } from './reference.ts';

interface AnswerPlace {
  subChatId: string;
  messageId: string;
}

export function sourceOfAnswer({ subChatId, messageId }: AnswerPlace): PreviewSource {
  return { id: `answer:${subChatId}:${messageId}` };
}

/** Returns the answer that an annotation quotes, or undefined if its source is a file. */
export function readAnswerSource({ id }: PreviewSource): AnswerPlace | undefined {
  const [, subChatId, messageId] = /^answer:([^:]+):(.+)$/.exec(id) ?? [];
  return subChatId && messageId ? { subChatId, messageId } : undefined;
}
