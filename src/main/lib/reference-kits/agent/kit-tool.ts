import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { toHostPath } from '#main/lib/files/applications/host-path.ts';
import {
  type BuiltinTool,
  defineBuiltinTool,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { notGuests, type ToolTitle } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { errorResult, parseArguments } from '#main/lib/host-tools/registry/tool-results.ts';
import { CodedError, errorMessage, hasErrorCode } from '#shared/errors.ts';
import { currentLanguage } from '#main/lib/desktop/current-language.ts';
import { referenceKitDisplayName, referenceKitNameSchema } from '#shared/reference-kits/records.ts';
import type { KitEnvironment, ReferenceKitEditSessions } from '../editing/edit-sessions.ts';
import { ReferenceKitEditError } from '../editing/errors.ts';
import type { ReferenceKitRepository } from '../types.ts';
import { authorizeReferenceKitAssets } from './authorize-assets.ts';
import { createKit, createKitSchema } from './create-kit.ts';
import { REFERENCE_KIT_MANAGE_TOOL_NAME } from './mentions.ts';
import { documentParts, readReferenceKitTool } from './read-kit.ts';

interface Deps {
  getRepository: () => ReferenceKitRepository;
  edits: ReferenceKitEditSessions;
  isVisible: BuiltinTool['isVisible'];
  getEnvironment: (call: HostToolCall) => KitEnvironment | undefined;
  listSelectedPaths: (subChatId: string) => string[];
}

const actions = ['read', 'create', 'begin_edit', 'finish_edit', 'cancel_edit'] as const;

/** Models call flat arguments more reliably than a union, so each action checks its own. */
const argumentsSchema = z.object({
  action: z.enum(actions),
  name: z.string().optional().describe('read, begin_edit: the name of the kit'),
  file: z.string().optional().describe('read: one of the kit’s files, such as "assets/front.jpg"'),
  part: z.enum(documentParts).optional().describe('read: only this part of the document'),
  edit_id: z.string().optional().describe('finish_edit, cancel_edit: what begin_edit has returned'),
  name_display: z.string().optional().describe('create: a short name in the user’s language'),
  description: z
    .string()
    .optional()
    .describe('create: what the kit is for, in one or two sentences'),
  markdown: z
    .string()
    .optional()
    .describe(
      'create: what to know when working with the material: style, colours, wording, what each file shows. Embed a file as ![…](assets/<file name>)',
    ),
  assets: z
    .array(z.string())
    .optional()
    .describe('create: paths of files that the user has attached or that are in the task’s folder'),
  covers: z
    .array(z.string())
    .optional()
    .describe('create: the pictures among the assets to show in the list'),
  recommended_prompt: z.string().optional().describe('create: a request that suits the kit'),
  input_suggestions: z
    .array(z.object({ name: z.string(), description: z.string().optional() }))
    .optional()
    .describe('create: what the user should provide when they use the kit'),
});

const readSchema = z.object({
  name: referenceKitNameSchema,
  file: z.string().optional(),
  part: z.enum(documentParts).optional(),
});
const editIdSchema = z.object({ edit_id: z.string() });

const titles: Record<(typeof actions)[number], ToolTitle> = {
  read: 'readReferenceKit',
  create: 'createReferenceKit',
  begin_edit: 'editReferenceKit',
  finish_edit: 'editReferenceKit',
  cancel_edit: 'editReferenceKit',
};

/** Creates the tool with which agents read, make and change reference kits. */
export function createReferenceKitTool(deps: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: REFERENCE_KIT_MANAGE_TOOL_NAME,
    title: ({ action }) => titles[argumentsSchema.shape.action.safeParse(action).data ?? 'read'],
    icon: 'book',
    subject: ({ name_display: shown, file, name }) => shown ?? file ?? name,
    audience: notGuests,
    // Later tasks follow what a kit says. A draft is only a folder of this task.
    needsApproval: ({ action }) => action === 'create' || action === 'finish_edit',
    async resolveInput(input, call) {
      const { action, edit_id: editId } = input;
      if (action !== 'finish_edit' || typeof editId !== 'string') return input;
      const document = await deps.edits.readDraft(editId, call, deps.getEnvironment(call));
      return { action, edit_id: editId, ...document };
    },
    readsOwnersData: true,
    description:
      'Reads, creates and changes the user’s reference kits: collections of pictures, documents and notes, such as a product’s look, that later tasks work from. Create one when the user asks for a kit. To change one, call begin_edit, change the draft’s files in the folder that it returns, and call finish_edit.',
    input: argumentsSchema,
    isVisible: deps.isVisible,
    async run(input, call) {
      const scope = requireChatIdentityScope();
      assertSubChatIdentityAccess(call.subChatId, scope, call.chatId);
      const assertActive = (): void => {
        call.signal.throwIfAborted();
        assertLocalIdentityScope(scope);
      };
      try {
        const result = await runAction(input, call, deps, assertActive);
        assertActive();
        return result;
      } catch (error) {
        assertActive();
        return errorResult(await explain(error, input, deps));
      }
    },
  });
}

async function runAction(
  input: z.infer<typeof argumentsSchema>,
  call: HostToolCall,
  { getRepository, edits, getEnvironment, listSelectedPaths }: Deps,
  assertActive: () => void,
): Promise<CallToolResult> {
  const { action } = input;
  const environment = getEnvironment(call);
  switch (action) {
    case 'read': {
      const { name, file, part } = parseArguments(readSchema, input);
      return readReferenceKitTool(getRepository(), name, file, part);
    }
    case 'create': {
      const { subChatId, cwd: workspace } = call;
      const authorizeAssets = (paths: readonly string[]) =>
        authorizeReferenceKitAssets(paths, {
          workspace,
          selectedPaths: listSelectedPaths(subChatId),
          toHostPath: (file) => toHostPath({ subChatId, path: file }),
        });
      const kit = parseArguments(createKitSchema, input);
      const context = { subChatId, authorizeAssets };
      return createKit(kit, context, getRepository, environment, assertActive);
    }
    case 'begin_edit': {
      const { name } = parseArguments(readSchema, input);
      const { editId, ...draft } = await edits.beginEdit({ name }, call, environment);
      return toResult({ action, edit_id: editId, ...draft });
    }
    case 'finish_edit': {
      const { action: _, edit_id: editId = '', ...approved } = input;
      const finished = await edits.finishEdit(editId, call, environment, approved);
      return toResult({ action, ...finished });
    }
    case 'cancel_edit': {
      const { edit_id: editId } = parseArguments(editIdSchema, input);
      await edits.cancelEdit(editId, call, environment);
      return toResult({ action, edit_id: editId });
    }
  }
}

function toResult(structuredContent: Record<string, unknown>): CallToolResult {
  const text = JSON.stringify(structuredContent);
  return { structuredContent, content: [{ type: 'text', text }] };
}

/** Says what the agent can do about a failure. For a name that no kit has, it lists those that exist. */
async function explain(
  error: unknown,
  { name }: Record<string, unknown>,
  { getRepository }: Pick<Deps, 'getRepository'>,
): Promise<string> {
  const field = error instanceof ReferenceKitEditError ? error.field : undefined;
  if (hasErrorCode(error, 'not_found', 'notFound') && typeof name === 'string' && !field) {
    const { items } = await getRepository().list();
    const names = items.map(
      (item) =>
        `${JSON.stringify(item.id)} (${referenceKitDisplayName(item, currentLanguage.get())})`,
    );
    const known =
      names.length > 0 ? `The user has these kits: ${names.join(', ')}` : 'There are none.';
    return `There is no such kit or file: ${JSON.stringify(name)}. ${known}`;
  }
  const code = error instanceof CodedError ? error.code : undefined;
  const message = errorMessage(error);
  return JSON.stringify({ ...(code && { code }), ...(field && { field }), message });
}
