import type { LabelKey } from '#shared/locale/page-texts.ts';

const guid = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i;
const domain = /^([a-z\d-]+\.)+[a-z]{2,}$/i;
const googleClientId = /^[\w-]+\.apps\.googleusercontent\.com$/;

/** What the user has pasted, with the reason why a value cannot be right. */
export interface CheckedValue {
  value: string;
  error?: LabelKey;
}

type Checked<Name extends string> = Record<Name, CheckedValue>;

function check(pasted: string, isValid: (value: string) => boolean, error: LabelKey): CheckedValue {
  const value = pasted.trim();
  return isValid(value) ? { value } : { value, error };
}

/** Checks the client that Google shows after it was created. */
export function checkGoogleClient(
  clientId: string,
  clientSecret: string,
): Checked<'clientId' | 'clientSecret'> {
  return {
    clientId: check(
      clientId,
      (value) => googleClientId.test(value),
      'accountConnectors.setUp.google.clientId.invalid',
    ),
    clientSecret: check(
      clientSecret,
      (value) => /^\S+$/.test(value) && !googleClientId.test(value),
      'accountConnectors.setUp.google.clientSecret.invalid',
    ),
  };
}

/** Checks the ids that the overview of a registration shows below each other. */
export function checkMicrosoftClient(
  clientId: string,
  directory: string,
): Checked<'clientId' | 'directory'> {
  return {
    clientId: check(
      clientId,
      (value) => guid.test(value),
      'accountConnectors.setUp.microsoft.clientId.invalid',
    ),
    directory: check(
      directory,
      (value) => (guid.test(value) && value !== clientId.trim()) || domain.test(value),
      'accountConnectors.setUp.microsoft.directory.invalid',
    ),
  };
}
