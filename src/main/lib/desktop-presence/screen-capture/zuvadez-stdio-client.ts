import { randomUUID } from 'node:crypto';
import { createInterface } from 'node:readline';
import * as z from 'zod';
import { SupervisedProcess } from '#main/lib/system/lifecycle/child-process.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { ScreenCapture } from '#shared/screen-capture.ts';

const captureTimeoutMs = 20_000;

const replySchema = z.union([
  z.object({
    requestId: z.string(),
    target: z.string(),
    axText: z.string().optional(),
    screenshotDataURL: z.string().startsWith('data:image/'),
  }),
  z.object({ requestId: z.string(), error: z.string(), reason: z.string().default('failed') }),
]);

type Reply = z.infer<typeof replySchema>;

export class ZuvadezCaptureError extends CodedError {
  readonly reason: string;

  constructor(message: string, reason: string) {
    super('SCREEN_CAPTURE_FAILED', { message });
    this.reason = reason;
  }
}

/**
 * Asks the computer-use program to capture the window in front. Requests and replies are lines of JSON on its standard
 * streams.
 */
export class ZuvadezStdioClient {
  readonly #program: SupervisedProcess;
  readonly #waiting = new Map<string, (reply: Reply) => void>();
  #isClosed = false;

  constructor(
    executable: string,
    pluginDirectory: string,
    logsDirectory: string,
    runtimeApplication: string,
  ) {
    this.#program = new SupervisedProcess(executable, [
      'capture-bridge',
      `--plugin-dir=${pluginDirectory}`,
      `--logs-dir=${logsDirectory}`,
      `--runtime-app=${runtimeApplication}`,
    ]);
    void this.#program.exited.then(() => this.#close());
    const { stdin, stdout, stderr } = this.#program.child;
    stdin.on('error', () => this.#close());
    stderr.resume();
    createInterface(stdout).on('line', (line) => {
      const { data } = replySchema.safeParse(parseJson(line));
      if (data) this.#waiting.get(data.requestId)?.(data);
    });
  }

  isClosed(): boolean {
    return this.#isClosed;
  }

  /** Throws a `ZuvadezCaptureError` if the program cannot capture the window. */
  async capture(requestId = randomUUID() as string): Promise<ScreenCapture> {
    if (this.#isClosed) throw closedError();
    try {
      const reply = await withDeadline(
        captureTimeoutMs,
        () =>
          new Promise<Reply>((resolve) => {
            this.#waiting.set(requestId, resolve);
            const request = { requestId, method: 'capture-front-window' };
            this.#program.child.stdin.write(`${JSON.stringify(request)}\n`);
          }),
        { what: 'The screen capture' },
      );
      if ('error' in reply) throw new ZuvadezCaptureError(reply.error, reply.reason);
      return reply;
    } finally {
      this.#waiting.delete(requestId);
    }
  }

  close(): void {
    void this.#program.end('screen-capture-close');
  }

  #close(): void {
    this.#isClosed = true;
    const { message: error, reason } = closedError();
    for (const [requestId, answer] of this.#waiting) answer({ requestId, error, reason });
  }
}

function closedError(): ZuvadezCaptureError {
  return new ZuvadezCaptureError('The capture program has ended', 'closed');
}
