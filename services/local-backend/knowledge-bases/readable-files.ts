import type { SourceFailure } from '#shared/knowledge-bases/records.ts';

export class UnreadableSource extends Error {
  readonly reason: SourceFailure;

  constructor(reason: SourceFailure) {
    super(reason);
    this.reason = reason;
  }
}

const readable = /^\.(?:md|markdown|txt|csv|html?|pdf|docx|xlsx|pptx)$/;

export function isReadable(extension: string): boolean {
  return readable.test(extension);
}
