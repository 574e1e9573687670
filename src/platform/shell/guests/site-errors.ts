import type { Emitter } from '#shared/async/emitter.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type { GuestSiteError } from './api.ts';
import type { GuestTarget } from './target.ts';

interface ConsoleCall {
  type: string;
  args: { value?: unknown; description?: string }[];
  stackTrace?: { callFrames: Place[] };
}

interface Exception {
  exceptionDetails: Place & { text: string; exception?: { description?: string } };
}

interface LogEntry {
  entry: { source: string; level: string; text: string; url?: string };
}

interface Place {
  url?: string;
  lineNumber: number;
}

/** Reports the errors of a frame, unless nobody listens when it opens. */
export function watchSiteErrors(
  frame: GuestTarget,
  errors: Emitter<GuestSiteError>,
): Promise<unknown>[] {
  if (!errors.hasListeners) return [];
  const reportScript = (text: string, { url, lineNumber = 0 }: Partial<Place> = {}): void =>
    errors.emit({ source: 'script', text, url, line: lineNumber + 1 });
  frame.on<ConsoleCall>('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    if (type !== 'error') return;
    const texts = args.map(({ value, description }) => description ?? String(value));
    reportScript(texts.join(' '), stackTrace?.callFrames[0]);
  });
  frame.on<Exception>('Runtime.exceptionThrown', ({ exceptionDetails: details }) =>
    reportScript(details.exception?.description ?? details.text, details),
  );
  frame.on<LogEntry>('Log.entryAdded', ({ entry: { source, level, text, url } }) => {
    if (source === 'network' && level === 'error') errors.emit({ source: 'request', text, url });
  });
  return [frame.send('Log.enable').catch(ignoreGone)];
}
