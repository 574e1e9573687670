import * as z from 'zod';
import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { UtilityTool } from '#main/lib/agent-engines/model-gateway/utility-query.ts';
import { awarenessDisabled } from '#main/lib/data/chats/core/chat-fields.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { checkChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { BuiltinTool } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { t } from '#main/lib/desktop/language.ts';
import type {
  HostToolCall,
  ToolVisibilityContext,
} from '#main/lib/host-tools/registry/host-tool-call.ts';
import { notGuests, type ToolDescription } from '#main/lib/host-tools/registry/tool-declaration.ts';
import {
  errorResult,
  textResult,
  toInputSchema,
} from '#main/lib/host-tools/registry/tool-results.ts';
import { describeChange } from '#main/lib/permissions/approval-description.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { getMemoryDisplayNameFromPath } from '#shared/memory/memory-files.ts';
import { MEMORY_WRITE_TOOL_NAME } from '#shared/memory/memory-records.ts';
import { isAwarenessEffectivelyEnabled } from '../awareness-settings.ts';
import type { AwarenessMutationLease } from '../mutation-lock.ts';
import { handleMemorySearch, readMemory } from './memory-read.ts';
import { handleMemoryWrite } from './memory-write.ts';
import { type EntryChange, memoryWriteSchema } from './mutation.ts';
import { buildFaithfulWriteDescription, type MemoryWriter } from './write-description.ts';

type ToolDefinition = Pick<BuiltinTool, 'name' | 'input'> & { description?: string };

const searchSchema = z.object({
  query: z.string().describe('Words or a phrase'),
  maxResults: z.number().optional().describe('At most 20'),
  minScore: z.number().optional().describe('From 0 to 1'),
});
const readSchema = z.object({
  path: z.string().describe('Such as "MEMORY.md", "USER.md" or "memory/2026-03-01.md"'),
  from: z.number().optional().describe('The first line, counted from 1'),
  lines: z.number().optional().describe('The number of lines'),
  cursor: z.string().optional().describe('The cursor of the previous page'),
});

/** Returns the tools that a writer is offered. */
export function buildMemoryToolDefinitions(writer: MemoryWriter): ToolDefinition[] {
  return [
    {
      name: MEMORY_WRITE_TOOL_NAME,
      // The other writers have a prompt of their own that says what to save.
      description: buildFaithfulWriteDescription(writer, {}, writer === 'agent'),
      input: memoryWriteSchema,
    },
    {
      name: 'memory_search',
      description:
        'Searches your long-term memory: your notes, the user profile and the daily notes of earlier tasks. Use it before you say that you do not know something about the user or earlier work.',
      input: searchSchema,
    },
    {
      name: 'memory_get',
      description: 'Reads a file of your long-term memory, whole or by lines, page by page.',
      input: readSchema,
    },
  ];
}

const descriptions: Record<string, ToolDescription> = {
  [MEMORY_WRITE_TOOL_NAME]: {
    title: ({ action }) => (action === 'remove' ? 'forget' : 'remember'),
    icon: 'brain',
    subject: ({ content, old_text: oldText }) => content ?? oldText,
    // The agent writes daily notes for itself in nearly every task.
    link: ({ target }) => (target === 'daily' ? undefined : 'memory'),
  },
  memory_search: { title: 'searchMemory', icon: 'brain', subject: ({ query }) => query },
  memory_get: {
    title: 'readMemory',
    icon: 'brain',
    subject: ({ path }) => (typeof path === 'string' && getMemoryDisplayNameFromPath(path)) || path,
  },
};

/** Returns the three tools as every engine gets them in a turn. */
export function createMemoryTools(): BuiltinTool[] {
  const handlers: Record<string, BuiltinTool['run']> = {
    [MEMORY_WRITE_TOOL_NAME]: async (input, call) => {
      const { chatId, subChatId, turnId, callId, signal } = call;
      const result = await handleMemoryWrite(input, {
        writer: 'agent',
        subChatId,
        sourceChatId: chatId,
        operationId: `${turnId}:${callId}`,
        assertWriteAllowed: () => signal.throwIfAborted(),
        confirm: (change) => confirmChange(change, call),
      });
      const text = JSON.stringify(result);
      return result.success ? textResult(text) : errorResult(text);
    },
    memory_search: handleMemorySearch,
    memory_get: readMemory,
  };
  return buildMemoryToolDefinitions('agent').map((definition) => ({
    ...definition,
    ...descriptions[definition.name]!,
    audience: notGuests,
    isForMainAgent: definition.name === MEMORY_WRITE_TOOL_NAME,
    // The agent changes only its own notes, which the user can see and correct. It asks about what they have not said.
    needsApproval: false,
    isVisible,
    run: handlers[definition.name]!,
  }));
}

async function confirmChange(
  { content, replaced }: EntryChange,
  { subChatId, approvals, signal }: HostToolCall,
): Promise<boolean> {
  const { approved } = await runtimeInteractionCoordinator.ask(
    {
      kind: 'confirmation',
      subChatId,
      toolName: MEMORY_WRITE_TOOL_NAME,
      toolInput: { content },
      surfaceDetails: {
        icon: 'brain',
        title: t(content === undefined ? 'memory.confirm.forget' : 'memory.confirm'),
        ...describeChange(replaced ?? '', content ?? ''),
        summary: t('memory.confirm.text'),
      },
      approvals,
    },
    signal,
  );
  return approved;
}

/** Returns the write tool for a background reflection. Its calls run under the identity that is current now. */
export function createAwarenessMemoryUtilityTool(options: {
  sourceChatId: string | null;
  correlationId: string;
  mutationLease: AwarenessMutationLease;
}): UtilityTool {
  const scope = requireChatIdentityScope();
  const definition = buildMemoryToolDefinitions('reflection').find(
    ({ name }) => name === MEMORY_WRITE_TOOL_NAME,
  );
  if (!definition) throw new Error('Awareness memory tool is unavailable');
  const { sourceChatId, ...context } = options;
  const {
    name,
    description = 'Save durable NuvikWork awareness memory.',
    input: schema,
  } = definition;
  return {
    name,
    description,
    inputSchema: toInputSchema(schema),
    execute: (input, { toolCallId: operationId }) =>
      runWithChatIdentityScope(scope, async () => {
        const result = await handleMemoryWrite(input, {
          ...context,
          writer: 'reflection',
          sourceChatId: sourceChatId ?? undefined,
          operationId,
        });
        return textResult(JSON.stringify(result));
      }),
  };
}

function isVisible({ sourceChatId }: ToolVisibilityContext): boolean {
  if (!isAwarenessEffectivelyEnabled()) return false;
  if (sourceChatId === undefined) return true;
  if (!checkChatIdentityAccess(sourceChatId)) return false;
  return !awarenessDisabled.read(getChatRow(sourceChatId));
}
