import { CodedError, errorMessage } from '#shared/errors.ts';

/** Only the user can help: the account is signed out, or Microsoft wants to see the user again. */
export class SignInRequiredError extends CodedError {
  constructor(message: string, options: { cause?: unknown } = {}) {
    super('ACCOUNT_CONNECTOR_SIGN_IN_REQUIRED', { message, ...options });
  }
}

/** Returns the sentence in an error of the identity library that was written for people. */
export function readLibraryMessage(error: unknown): string {
  const text = errorMessage(error);
  return /Description: (.*?) - Correlation ID:/s.exec(text)?.[1] ?? text;
}

/** The library does not count a revoked grant among the errors that need the user. */
export async function needsUser(error: unknown): Promise<boolean> {
  const { AuthError, InteractionRequiredAuthError } = await import('@azure/msal-node');
  if (error instanceof InteractionRequiredAuthError) return true;
  return error instanceof AuthError && error.errorCode === 'invalid_grant';
}
