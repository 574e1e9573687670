import { ProtocolError } from '@modelcontextprotocol/client';
import { isRecord } from '#shared/json.ts';
import { BrowserTabCaptureError, capturePauseReasons } from '../server/tab-errors.ts';

/** Errors lose their class between threads. Returns the one that the runtime has thrown. */
export function restoreBrowserTabCaptureError(error: unknown): unknown {
  if (!ProtocolError.isInstance(error) || !isRecord(error.data)) return error;
  const { code, reason } = error.data;
  const pause = capturePauseReasons.find((known) => known === reason);
  const message = error.message.replace(/^MCP error -?\d+: /, '');
  if (pause) return new BrowserTabCaptureError(pause, message);
  return typeof code === 'string' ? Object.assign(new Error(message), { code }) : error;
}
