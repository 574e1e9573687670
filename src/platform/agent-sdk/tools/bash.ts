import * as z from 'zod';
import { delay, linkedAbort } from '#shared/async/abort.ts';
import { buildCompletionMessage, portsSchema } from '#shared/chat-session/shell-notice.ts';
import type { ImageBlock } from '#shared/model-api/messages.ts';
import { maxResultLength, type OutputStore } from '../session/output-store.ts';
import type { BackgroundTasks } from './background-tasks.ts';
import { BoundedText } from './bounded-text.ts';
import type { RunShellCommand } from './shell-command.ts';
import { TimeLimit } from './time-limit.ts';
import { type Tool, defineTool } from './tool.ts';

const defaultTimeout = 120_000;
const maxTimeout = 600_000;
/** Pictures that a command prints take more room than any text that is worth keeping. */
const maxPrintedPart = 5_000_000;
/** These programs end with 1 if something differs or is not there, which is an answer and no failure. */
const answeringProgram = /(?:^|\n)(?:cmp|diff|[ef]?grep|test|\[) .*$/;
const printedPicture = /^data:(image\/(?:png|jpeg));base64,([\w+/]+=*)\r?\n?/gm;

/** Lets the host decide what the model reads of commands. */
export interface ShellReporting {
  /** Returns a text that stands for the output, or undefined to pass it on. The whole output is then stored. */
  condenseOutput?: (output: string) => string | undefined;
  /** Called when a background command starts. A returned callback gets its end instead of the session. */
  findNoticeReceiver?: () => ((notice: string) => void) | undefined;
  /** Returns the command to start as a background task in place of this one, or undefined to leave it as it is. */
  resolveBackgroundCommand?: (command: string) => string | undefined;
}

interface ShellTools extends ShellReporting {
  outputs: OutputStore;
  cwd: string;
  env: Record<string, string> | undefined;
  runShellCommand: RunShellCommand;
  tasks: BackgroundTasks;
}

export function shellTools(options: ShellTools): Tool[] {
  const { cwd, env, runShellCommand, tasks, outputs, condenseOutput, findNoticeReceiver } = options;
  const bash = defineTool({
    name: 'Bash',
    description:
      'Runs a bash command and returns its output. It starts in the working directory, or in the subfolder ' +
      'to which the last command has gone with cd. Quote paths with spaces. ' +
      'To read, write, edit or search files, use the tools made for it. Start servers and long jobs ' +
      'with run_in_background; you are told when they end.',
    input: z.object({
      command: z.string().min(1),
      description: z
        .string()
        .optional()
        .describe('What it does to what, in a few plain words. The user reads it before approving'),
      timeout: z.number().int().positive().max(maxTimeout).optional().describe('Milliseconds'),
      run_in_background: z.boolean().optional(),
      ports: portsSchema.optional().describe('The ports on which a background command serves'),
    }),
    guard: () => ({}),
    run: async (input, call) => {
      const { description, timeout = defaultTimeout } = input;
      const moved = options.resolveBackgroundCommand?.(input.command);
      const command = moved ?? input.command;
      const inBackground = input.run_in_background === true || moved !== undefined;
      const { id: toolUseId, parentToolUseId } = call;
      const request = { command, description, cwd, env, toolUseId, parentToolUseId };
      if (inBackground) {
        const task = tasks.start(call.id, command, (signal, onOutput) =>
          runShellCommand({ ...request, inBackground, signal, onOutput }),
        );
        const receive = findNoticeReceiver?.();
        const name = description ?? command.slice(0, 200);
        if (receive) {
          task.report = (ended) =>
            receive(buildCompletionMessage({ ...ended, name, output: String(ended.output) }));
        }
        return { content: `The command runs in the background as task ${task.id}.` };
      }
      const output = new BoundedText();
      const withPictures = new BoundedText(maxPrintedPart);
      const limit = new TimeLimit(timeout);
      const { exitCode } = await runShellCommand({
        ...request,
        signal: AbortSignal.any([call.signal, limit.signal]),
        suspendTimeLimit: (wait) => limit.suspend(wait),
        onOutput(text) {
          output.add(text);
          withPictures.add(text);
        },
      }).finally(() => limit.stop());
      call.signal.throwIfAborted();
      const { rest, pictures } = takePictures(String(withPictures));
      const text = pictures.length > 0 ? rest : String(output);
      const end = limit.signal.aborted
        ? `The command was stopped because it took longer than ${timeout} ms.`
        : exitCode === 0
          ? ''
          : `Exit code ${exitCode ?? 'unknown: the command was killed'}`;
      const condensed = condenseOutput?.(text);
      // The condensed text alone would leave the agent without the rest.
      const outputFile = condensed && (await outputs.trySave(`${call.id}-output`, '.txt', text));
      const shown = outputFile
        ? `${condensed}\n[The whole output is in ${outputFile}]`
        : text.trimEnd();
      const result = [shown, end].filter(Boolean).join('\n') || 'Done, without output.';
      return {
        content: pictures.length > 0 ? [{ type: 'text', text: result }, ...pictures] : result,
        isError: end !== '' && !(exitCode === 1 && answeringProgram.test(command.trim())),
        detail: {
          stdout: text.slice(-maxResultLength),
          exitCode,
          timedOut: limit.signal.aborted,
          ...(outputFile && { outputFile }),
        },
      };
    },
  });

  const find = (id: string) => {
    const task = tasks.get(id);
    if (!task) throw new Error(`There is no background task ${id}`);
    return task;
  };

  const taskOutput = defineTool({
    name: 'TaskOutput',
    description: 'Returns what a background task has written so far, and whether it still runs.',
    input: z.object({
      task_id: z.string(),
      wait: z.number().min(0).max(600).optional().describe('Seconds to wait for its end'),
    }),
    isParallel: true,
    run: async ({ task_id: id, wait = 0 }, call) => {
      const task = find(id);
      const { signal, abort } = linkedAbort(call.signal);
      task.waiters++;
      await Promise.race([task.ended, delay(wait * 1000, signal)]).finally(() => {
        task.waiters--;
        abort();
      });
      const end = task.status === 'running' ? '' : `, exit code ${task.exitCode ?? 'unknown'}`;
      return { content: `Status: ${task.status}${end}\n${String(task.output)}` };
    },
  });

  const taskStop = defineTool({
    name: 'TaskStop',
    description: 'Stops a background task and everything it started.',
    input: z.object({ task_id: z.string() }),
    run: async ({ task_id: id }) => {
      find(id);
      await tasks.stop(id);
      return { content: `Task ${id} is stopped.` };
    },
  });
  return [bash, taskOutput, taskStop];
}

/** Separates the pictures that a command prints, each as a data address on its own line, from its text. */
function takePictures(output: string): { rest: string; pictures: ImageBlock[] } {
  const pictures: ImageBlock[] = [];
  const rest = output.replaceAll(printedPicture, (_line, type: string, data: string) => {
    pictures.push({ type: 'image', source: { type: 'base64', media_type: type, data } });
    return '';
  });
  return { rest, pictures };
}
