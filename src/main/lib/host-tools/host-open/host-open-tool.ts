import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { isRecord } from '#shared/json.ts';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';
import { type BuiltinTool, defineBuiltinTool } from '../registry/builtin-tool-registry.ts';
import { notGuests } from '../registry/tool-declaration.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { textResult } from '../registry/tool-results.ts';

interface Deps {
  openFile: (file: ConversationFile) => Promise<void>;
  openUrl: (url: string) => Promise<void>;
}

const position = z.int().min(1).optional();
const fileTarget = z.object({ type: z.literal('file'), path: z.string().min(1) });
const urlTarget = z.object({ type: z.literal('url'), url: z.string() });
const requestSchema = z.object({
  target: z.discriminatedUnion('type', [
    fileTarget.extend({ line: position, column: position, endLine: position, endColumn: position }),
    urlTarget.extend({ type: z.enum(['url', 'browser', 'application']) }),
    z.object({ type: z.literal('resource'), resource: z.unknown() }),
  ]),
});
/** The model is told only of the targets that can be opened. */
const offeredSchema = z.object({ target: z.union([fileTarget, urlTarget]) });

const urlFlags = { url: 'external', browser: 'browser', application: 'application' } as const;

type HostOpenIntent =
  | { type: 'resource'; resource: unknown }
  | { type: 'url'; url: string; external?: true; browser?: true; application?: true }
  | { type: 'file'; path: string; sourceLocation?: Record<string, number | undefined> };

type HostOpenResult = { type: 'opened' | 'unknown' } | { type: 'failed'; error: string };

export function createHostOpenTool(deps: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: 'open_in_nuvikwork',
    title: 'openOnScreen',
    icon: 'open',
    subject: ({ target }) => (isRecord(target) ? (target.path ?? target.url) : undefined),
    audience: notGuests,
    isForMainAgent: true,
    // A web address is admitted when it is opened.
    needsApproval: ({ target }) => target.type === 'file',
    description:
      "Opens a file of this task or a web page on the user's screen. Use it only when the user asks for that.",
    input: requestSchema,
    shownInput: offeredSchema,
    run: (input, call) => handleOpenInNuvikwork(input, call, deps),
  });
}

/** Never throws. */
async function handleOpenInNuvikwork(
  input: z.infer<typeof requestSchema>,
  call: HostToolCall,
  deps: Deps,
): Promise<CallToolResult> {
  let result: HostOpenResult;
  try {
    if (getSubChatById(call.subChatId)?.chatId !== call.chatId)
      throw new Error('A trusted task session is required');
    const intent = toHostOpenIntent(input);
    result = await requestHostOpen(intent, call, deps);
  } catch (error) {
    result = { type: 'failed', error: errorMessage(error) };
  }
  const isError = result.type !== 'opened';
  return { ...textResult(JSON.stringify(result)), structuredContent: { ...result }, isError };
}

function toHostOpenIntent({ target }: z.infer<typeof requestSchema>): HostOpenIntent {
  if (target.type === 'resource') return { type: 'resource', resource: target.resource };
  if (target.type !== 'file')
    return { type: 'url', url: target.url, [urlFlags[target.type]]: true };
  const { type, path, ...sourceLocation } = target;
  return { type, path, ...(sourceLocation.line && { sourceLocation }) };
}

async function requestHostOpen(
  intent: HostOpenIntent,
  { subChatId, admitAddress }: HostToolCall,
  deps: Deps,
): Promise<HostOpenResult> {
  if (intent.type === 'resource') return { type: 'unknown' };
  if (intent.type === 'file') await deps.openFile({ subChatId, path: intent.path });
  else {
    if (!isSafeArtifactLinkUrl(intent.url)) throw new Error('Only web addresses can be opened');
    await admitAddress(intent.url);
    await deps.openUrl(intent.url);
  }
  return { type: 'opened' };
}
