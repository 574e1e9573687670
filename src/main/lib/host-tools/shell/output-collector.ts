import type { ShellRequest } from '#platform/agent-sdk/tools/shell-command.ts';
import { appendTail } from './output-tail.ts';
import type { ShellExecutionRequest } from './shell-execution.ts';

interface OutputCollector {
  onOutput: ShellRequest['onOutput'];
  /** Holds the end of each stream, unless the request has its own output callback. */
  tails: { stdout: string; stderr: string };
}

/** Routes a command's output to the request's callbacks. */
export function createOutputCollector(request: ShellExecutionRequest): OutputCollector {
  const tails = { stdout: '', stderr: '' };
  let outputBytes = 0;
  return {
    tails,
    onOutput(text, stream = 'stdout') {
      if (request.onOutput) request.onOutput(text, stream);
      else tails[stream] = appendTail(tails[stream], text).output;
      outputBytes += Buffer.byteLength(text);
      request.onProgress?.({ outputBytes });
    },
  };
}
