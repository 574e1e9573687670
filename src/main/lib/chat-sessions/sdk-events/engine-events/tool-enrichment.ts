import path from 'node:path';
import type { EngineEvent } from '#main/lib/agent-engines/events/engine-event.ts';
import type { EngineId } from '#main/lib/agent-engines/events/engine-session.ts';
import { isRecord } from '#shared/json.ts';
import { normalizeEngineCommandCompletion } from './command-results.ts';

/** Adds the files that an engine reports for a Write or Edit call to its input. */
export function applyEngineAffectedResources(
  toolName: string,
  input: unknown,
  resources: readonly { path: string }[],
): unknown {
  if ((toolName !== 'Write' && toolName !== 'Edit') || !isRecord(input)) return input;
  const own = typeof input.file_path === 'string' ? input.file_path.trim() : '';
  const others = resources.map((resource) => resource.path.trim()).filter((file) => file !== own);
  const paths = [own, ...others].filter(Boolean);
  return {
    ...input,
    ...(!own && paths.length > 0 && { file_path: paths[0] }),
    ...(paths.length > 1 && { file_paths: paths }),
  };
}

interface TurnFacts {
  subChatId: string;
  sessionId: string;
  turnId: string;
}

/** Adds the file moves that the command hooks recorded to the result of a command that succeeded. */
export function enrichEngineBashFileMoves(
  event: EngineEvent,
  { engine, ...turn }: TurnFacts & { engine: EngineId },
  takeFileMoves: (call: TurnFacts & { toolCallId: string }) => Record<string, unknown> | undefined,
): EngineEvent {
  if (event.type !== 'ToolCallResult') return event;
  const { toolCallId, rawOutput, isError } = event;
  const moves = takeFileMoves({ ...turn, toolCallId });
  if (!moves || isError || !isRecord(rawOutput)) return event;
  const completion = normalizeEngineCommandCompletion(engine, 'Bash', rawOutput);
  if (completion?.status !== 'exited' || completion.exitCode !== 0) return event;
  const meta = { ...(isRecord(rawOutput._meta) && rawOutput._meta), ...moves };
  return { ...event, rawOutput: { ...rawOutput, _meta: meta } };
}

/**
 * Parses the command of a Bash hook input with `parse`, which is the parser of either literal commands or hook
 * candidates. In the mode "base", the call's `workdir` counts.
 */
export function literalCommand<Parsed extends object>(
  call: { tool_name?: string; tool_input?: unknown; cwd: string },
  mode: 'base' | 'session',
  parse: (command: string, baseCwd: string) => Parsed | undefined,
): (Parsed & { command: string; baseCwd: string }) | undefined {
  const { tool_name: toolName, tool_input: input, cwd } = call;
  if (toolName !== 'Bash' || !isRecord(input) || !path.isAbsolute(cwd)) return undefined;
  const { command, workdir = '' } = input;
  if (typeof command !== 'string' || typeof workdir !== 'string') return undefined;
  const baseCwd = mode === 'base' ? path.resolve(cwd, workdir) : cwd;
  const parsed = parse(command, baseCwd);
  return parsed && { command, ...parsed, baseCwd };
}
