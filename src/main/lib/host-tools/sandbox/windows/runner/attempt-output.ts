type Stream = 'stdout' | 'stderr';

const streams = ['stdout', 'stderr'] as const;
const clixmlHeader = '#< CLIXML';
const maxPendingLength = 256 * 1024;

export interface AttemptOutput extends Record<Stream, string> {
  /** Holds PowerShell's serialised output until it is complete. */
  pendingClixml: Record<Stream, string>;
  onOutput?: (text: string, stream: Stream) => void;
}

/** Passes output on, but holds PowerShell's serialised output back so that its progress records can be removed. */
export function appendVzxAttemptOutput(state: AttemptOutput, chunk: string, stream: Stream): void {
  const text = state.pendingClixml[stream] + chunk;
  const start = text.indexOf(clixmlHeader);
  const isIncomplete =
    start >= 0 && !text.includes('</Objs>', start) && text.length < maxPendingLength;
  state.pendingClixml[stream] = isIncomplete ? text.slice(start) : '';
  const ready = isIncomplete ? text.slice(0, start) : stripProgressRecords(text);
  if (!state.onOutput) state[stream] += ready;
  else if (ready) state.onOutput(ready, stream);
}

/** Ends an attempt's output. A caller that streams receives the rest, and empty texts are returned. */
export function flushVzxAttemptOutput(state: AttemptOutput): Record<Stream, string> {
  const { onOutput, pendingClixml } = state;
  const pending = {
    stdout: stripProgressRecords(pendingClixml.stdout),
    stderr: stripProgressRecords(pendingClixml.stderr),
  };
  if (!onOutput)
    return { stdout: state.stdout + pending.stdout, stderr: state.stderr + pending.stderr };
  for (const texts of [state, pending]) {
    for (const stream of streams) if (texts[stream]) onOutput(texts[stream], stream);
  }
  return { stdout: '', stderr: '' };
}

function stripProgressRecords(text: string): string {
  if (!text.includes(clixmlHeader)) return text;
  return text
    .replaceAll(/<Obj S="progress"[^]*?(?:<\/MS><\/Obj>|$)/g, '')
    .replaceAll(/#< CLIXML\s*<Objs[^<>]*>\s*(?:<\/Objs>|$)/g, '');
}
