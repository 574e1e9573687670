import type { LabelKey, PageTranslator } from './locale/page-texts.ts';

/** Returns the text that explains a failed sign-in or sign-out. `reason` is the error code. */
export function describeAuthFailure(t: PageTranslator, reason: string | undefined): string {
  const key = `auth.failure.${reason}`;
  return t(t.has(key) ? (key as LabelKey) : 'auth.failure.unknown');
}
