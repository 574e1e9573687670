import { t } from '#main/lib/desktop/language.ts';
import { sensitiveWordsClientConfigAdapter } from '#main/lib/remote-config/client-config/adapters/sensitive-words.ts';
import { CodedError } from '#shared/errors.ts';

export function hasSensitiveWordList(): boolean {
  return sensitiveWordsClientConfigAdapter.get().words.length > 0;
}

/** Throws `PROMPT_REFUSED` if the message contains a word that the server forbids, in any letter case. */
export function assertNoSensitiveWords(prompt: string): void {
  const text = prompt.toLowerCase();
  const { words } = sensitiveWordsClientConfigAdapter.get();
  const word = words.find((each) => text.includes(each.toLowerCase()));
  if (word === undefined) return;
  const reason = t('permissions.sensitiveWord', { word });
  throw new CodedError('PROMPT_REFUSED', { details: { kind: 'hook', reason } });
}
