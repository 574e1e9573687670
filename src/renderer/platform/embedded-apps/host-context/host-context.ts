import type { McpUiHostContext } from '@modelcontextprotocol/ext-apps/app-bridge';
import { appError, messageTooLarge } from '#shared/embedded-apps/errors.ts';
import { copyJson, measureJson } from '#shared/embedded-apps/json-data.ts';
import { checkNotificationParams } from '../connection/method-schemas.ts';

/** What a host tells its application about its surroundings, such as the theme and the language. */
export type HostContext = McpUiHostContext;

export const HOST_CONTEXT_CHANGED = 'ui/notifications/host-context-changed';

/** Returns a checked copy. Throws a `ProtocolError` if the value is no host context. */
export function parseHostContext(value: unknown, maxBytes: number): HostContext {
  const bytes = measureJson(value, maxBytes);
  if (bytes === undefined) throw invalidHostContext();
  if (bytes > maxBytes) throw messageTooLarge();
  const copy = copyJson(value);
  const checked = checkNotificationParams(HOST_CONTEXT_CHANGED, copy);
  if (!checked.valid || typeof copy !== 'object' || copy === null) throw invalidHostContext();
  return copy as HostContext;
}

const invalidHostContext = (): Error => appError('ProtocolError', 'Invalid host context');
