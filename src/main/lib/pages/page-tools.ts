import path from 'node:path';
import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { getSubChatSessionInfo } from '#main/lib/data/session-history/sub-chat-session-info.ts';
import {
  type BuiltinTool,
  defineBuiltinTool,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { everybody, noSubject } from '#main/lib/host-tools/registry/tool-declaration.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import {
  errorResult,
  parseArguments,
  textResult,
} from '#main/lib/host-tools/registry/tool-results.ts';
import type { ToolConfirmationHandler } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { errorMessage } from '#shared/errors.ts';
import { pageCategorySchema } from '#shared/pages/records.ts';
import type { Pages } from './create-pages.ts';
import { PageServiceError } from './errors.ts';
import type { ContentSettings } from './page-content.ts';
import { pagePolicyActions } from './publish-admission.ts';
import { pageToolNames } from './page-tool-names.ts';

const publishSchema = z.object({
  path: z.string().describe('One self-contained HTML file, or the task’s publish_dir'),
  name: z.string().min(1).describe('A short name for the page'),
  category: pageCategorySchema.default('static'),
  entrypoint: z.string().optional().describe('The server script of a dynamic page'),
  command: z.array(z.string()).optional().describe('Such as ["node", "server.js"]'),
});
type PublishInput = z.infer<typeof publishSchema>;
const policySchema = z.object({
  action: z.enum(pagePolicyActions),
  input_ref: z.string().optional().describe('The message in which the user said so'),
  user_instruction: z.string().optional().describe('The user’s words, for "decline" and "allow"'),
});
const provisionSchema = z.object({ name: z.string().optional() });
const migrationSchema = z.object({ domain: z.string().min(1), sql: z.string().min(1) });

export function createPageTools(pages: Pages): BuiltinTool[] {
  const isVisible = (): boolean => pages.policy.getCurrentState().publishAllowed;
  const hasDatabases = async (): Promise<boolean> => {
    if (!isVisible()) return false;
    const info = await pages.account.userInfo().catch(() => undefined);
    return info?.page?.page_database_enabled === true;
  };
  const bind = <Input>(
    handler: (pages: Pages, input: Input, call: HostToolCall) => Promise<CallToolResult>,
  ) => withPagesRuntime((input: Input, call) => handler(pages, input, call));
  return [
    defineBuiltinTool({
      name: pageToolNames.policy,
      title: 'checkPublishing',
      icon: 'globe',
      subject: noSubject,
      audience: everybody,
      isForMainAgent: true,
      needsApproval: false,
      description:
        'With "status", says how this task can publish a web page: its publish_dir and what the service can host. Use "decline" when the user says not to publish, and "allow" when they take that back.',
      input: policySchema,
      isVisible,
      run: bind(handlePagesPolicy),
    }),
    defineBuiltinTool({
      name: pageToolNames.publish,
      title: 'publishPage',
      icon: 'globe',
      subject: ({ name }) => name,
      link: 'page',
      audience: everybody,
      isForMainAgent: true,
      needsApproval: true,
      usesOwnersAccount: true,
      description: `Publishes or updates this task’s one web page, when the user asks for that. For several files, put them with an index.html in the publish_dir that ${pageToolNames.policy} names. The user confirms who may open it. Tell them the url, and if reachableFrom is "this-computer", that it opens nowhere else.`,
      input: publishSchema,
      isVisible,
      run: bind(publish),
    }),
    defineBuiltinTool({
      name: pageToolNames.provisionDatabase,
      title: 'pageDatabase',
      icon: 'database',
      subject: ({ name }) => name,
      audience: everybody,
      isForMainAgent: true,
      needsApproval: true,
      usesOwnersAccount: true,
      description: 'Creates the database of this task’s dynamic page and waits until it runs.',
      input: provisionSchema,
      isVisible: hasDatabases,
      run: bind(provisionDatabase),
    }),
    defineBuiltinTool({
      name: pageToolNames.applyMigration,
      title: 'pageDatabase',
      icon: 'database',
      subject: ({ domain }) => domain,
      audience: everybody,
      isForMainAgent: true,
      needsApproval: true,
      usesOwnersAccount: true,
      description: 'Applies SQL to the database of this task’s page.',
      input: migrationSchema,
      isVisible: hasDatabases,
      run: bind(applyMigration),
    }),
  ];
}

/** Returns the confirmation that takes the place of the publish tool's ordinary approval. */
export function createPublishConfirmationHandler({ admission }: Pages): ToolConfirmationHandler {
  return (input, call) =>
    admission.request(readContentSettings(parseArguments(publishSchema, input), call), call);
}

/** Runs a handler for the conversation that the gateway has authenticated, and only while its owner is signed in. */
function withPagesRuntime<Input>(
  handler: (input: Input, call: HostToolCall) => Promise<CallToolResult>,
): typeof handler {
  return async (input, call) => {
    const scope = requireChatIdentityScope();
    assertSubChatIdentityAccess(call.subChatId, scope, call.chatId);
    call.signal.throwIfAborted();
    const result = await handler(input, call);
    assertLocalIdentityScope(scope);
    return result;
  };
}

function readContentSettings(
  { path: given, name, category, entrypoint, command }: PublishInput,
  { subChatId, signal }: Pick<HostToolCall, 'subChatId' | 'signal'>,
): ContentSettings {
  const session = getSubChatSessionInfo(subChatId);
  if (!session?.cwd) throw new PageServiceError('The task has no folder to publish from', 400);
  return {
    sessionId: session.chatId,
    workspace: session.cwd,
    filePath: path.resolve(session.cwd, given),
    name,
    category,
    dynamicPageEntrypoint: entrypoint,
    dynamicPageCommand: command,
    signal,
  };
}

async function publish({ service, admission }: Pages, input: PublishInput, call: HostToolCall) {
  const { chatId, subChatId, turnId } = call;
  const { access, expectedAction, content } = admission.take(subChatId, turnId);
  const publication = await service.publish({
    ...readContentSettings(input, call),
    workSessionRef: { chatId, subChatId },
    content,
    access,
    expectedAction,
  });
  return jsonResult({ ...publication, access: access?.accessMode ?? 'unchanged' });
}

async function provisionDatabase(
  { service }: Pages,
  { name }: z.infer<typeof provisionSchema>,
  call: HostToolCall,
) {
  const { chatId, subChatId, signal } = call;
  const sessionId = chatId || subChatId;
  if (!sessionId) return errorResult('A chat session is required to provision a page database');
  const reference = chatId && subChatId ? { chatId, subChatId } : undefined;
  return jsonResult(await service.provisionDatabase(sessionId, [], name, signal, reference));
}

async function applyMigration(
  { service }: Pages,
  { domain, sql }: z.infer<typeof migrationSchema>,
  { chatId, signal }: HostToolCall,
) {
  return jsonResult(await service.migrateDatabase(domain, sql, signal, chatId));
}

async function handlePagesPolicy(
  { admission }: Pages,
  { action, input_ref: inputRef, user_instruction: userInstruction }: z.infer<typeof policySchema>,
  call: HostToolCall,
) {
  const { chatId, subChatId, cwd, signal, visibility } = call;
  try {
    const { requester } = visibility;
    const said = { inputRef, userInstruction };
    const request = { action, requester, chatId, subChatId, cwd, signal, ...said };
    return jsonResult(await admission.apply(request));
  } catch (error) {
    signal.throwIfAborted();
    return errorResult(errorMessage(error) || 'Pages policy operation failed');
  }
}

function jsonResult(result: unknown): CallToolResult {
  return textResult(JSON.stringify(result));
}
