import type { BrowserFailure, BrowserFailureCode } from '#shared/in-app-browser/records.ts';

export function fail(code: BrowserFailureCode, message: string): BrowserFailure {
  return { ok: false, code, message };
}

export const noHostWindow = fail('window_not_found', 'No browser host window exists');
export const scopeUnavailable = fail('access_denied', 'Browser content scope is unavailable');
export const guestIsUnmounted = fail('page_destroyed', 'The page is not mounted in any window');
export const pageIsClosing = fail('page_destroyed', 'The page is being closed');
export const generationHasChanged = fail('page_destroyed', 'The guest generation has changed');
export const bindingHasChanged = fail('page_destroyed', 'The guest binding has changed');
export const sessionIsElsewhere = fail(
  'session_not_owned',
  'This browser session belongs to another window',
);
