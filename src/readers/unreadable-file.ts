import type { SourceFailure } from '#shared/knowledge-bases/records.ts';

const messages: Partial<Record<SourceFailure, string>> = {
  encrypted: 'The file is protected by a password',
  damaged: 'The file is damaged',
};

export class UnreadableFile extends Error {
  readonly reason: SourceFailure;

  constructor(reason: SourceFailure) {
    super(messages[reason] ?? reason);
    this.reason = reason;
  }
}
