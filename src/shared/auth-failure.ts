import { authTexts } from './locale/texts/auth.ts';
import { translate } from './locale/translate.ts';

/**
 * Tells people why signing in or out failed and what to do next. The reason is the code of the error; pages
 * find it in the details.
 */
export function describeAuthFailure(language: string, reason: string | undefined): string {
  const key = `auth.failure.${reason}`;
  return translate(language, isTextKey(key) ? key : 'auth.failure.unknown');
}

function isTextKey(key: string): key is keyof typeof authTexts {
  return Object.hasOwn(authTexts, key);
}
