import path from 'node:path';
import * as z from 'zod';
import { defineChatField } from '#main/lib/data/chats/core/define-chat-field.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import type { HookFactory } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import type { TurnPrepareHook } from './turn-prepare.ts';

const relocationSchema = z.object({ sourceWorktreePath: z.string().min(1) });

type Relocation = z.infer<typeof relocationSchema>;

/** Set in a task that was imported into a new workspace. */
export const runtimeRelocation = defineChatField({
  name: 'runtimeRelocation',
  schema: relocationSchema,
  sync: false,
});

const charactersBeforePath = /[\s'"`=(:,;<>]/;
const charactersAfterPath = /[/\\\s'"`),;|&]/;

export function readRuntimeRelocation(chatId: string): Relocation | undefined {
  return runtimeRelocation.read(getChatRow(chatId));
}

/** Returns true if the text names the path or something inside it, but not for a sibling with a longer name. */
export function commandUsesSourcePath(command: string, sourcePath: string): boolean {
  const isWindowsPath = /^(?:[a-z]:[\\/]|\\\\)/i.test(sourcePath);
  const fold = (text: string) => (isWindowsPath ? text.replaceAll('/', '\\').toLowerCase() : text);
  const text = fold(command);
  const source = fold(sourcePath).replace(/(?<![\\/])[\\/]+$/, '');
  if (source === '') return false;
  for (let at = text.indexOf(source); at !== -1; at = text.indexOf(source, at + 1)) {
    const before = text[at - 1] ?? ' ';
    const after = text[at + source.length] ?? ' ';
    if (charactersBeforePath.test(before) && charactersAfterPath.test(after)) return true;
  }
  return false;
}

/** Tells the agent of an imported task where it works now. */
export function createRuntimeRelocationTurnPrepareHook(relocation: Relocation): TurnPrepareHook {
  return async ({ workspace }) => {
    const rootOf = (id: string) => workspace?.roots.find((root) => root.id === id)?.path;
    const cwd = rootOf('primary');
    if (!cwd || !hasMoved(relocation, cwd)) return {};
    const lines = [
      'This task was imported into a new managed workspace.',
      `The historical source workspace is ${relocation.sourceWorktreePath}. It must not be read, written, or executed.`,
      `Use only the current workspace ${cwd}. Put generated artifacts in ${rootOf('output') ?? path.join(cwd, 'outputs')}.`,
      'Runtime caches and virtual environments were not migrated. If Python dependencies are needed, recreate .venv in the current workspace from pyproject.toml, requirements files, or other dependency declarations.',
      'Before running a copied script, inspect its target-workspace copy for hard-coded source paths and update that copy semantically with file editing tools. Never edit the source application workspace.',
    ];
    return { reminderText: lines.join('\n') };
  };
}

/** Refuses every tool call of an imported task that names its old workspace. */
export function createRuntimeRelocationPathGuardHookFactory(relocation: Relocation): HookFactory {
  return ({ cwd }) => {
    if (!cwd || !hasMoved(relocation, cwd)) return {};
    const reason = [
      'This imported task cannot access its historical source workspace.',
      `Use the current workspace ${cwd} instead.`,
      'If the attempted command came from history, inspect and update the copied target file with file editing tools, and recreate .venv in the current workspace when needed.',
    ].join(' ');
    const guard: HookCallback = async ({ tool_input: input }) => {
      const { sourceWorktreePath } = relocation;
      if (!textsIn(input).some((text) => commandUsesSourcePath(text, sourceWorktreePath)))
        return {};
      return {
        decision: 'block',
        reason,
        hookSpecificOutput: { permissionDecision: 'deny', permissionDecisionReason: reason },
      };
    };
    return { PreToolUse: [{ hooks: [guard] }] };
  };
}

function hasMoved({ sourceWorktreePath }: Relocation, cwd: string): boolean {
  return path.relative(sourceWorktreePath, cwd) !== '';
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : [];
}
