import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { ARTIFACT_PUBLICATION_META_KEY } from '#shared/artifacts/publications.ts';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';
import { type BuiltinTool, defineBuiltinTool } from '../registry/builtin-tool-registry.ts';
import { everybody } from '../registry/tool-declaration.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { errorResult, textResult } from '../registry/tool-results.ts';

export const showLinkToolName = 'nuvikwork_artifact_show_link';

const requestContextKey = 'nuvikwork/artifactLinkRequest';
const inputSchema = z.object({
  url: z.string().refine(isSafeArtifactLinkUrl, 'Must be a complete web address'),
  title: z.string().max(200).optional(),
});

export function createShowLinkTool(): BuiltinTool {
  return defineBuiltinTool({
    name: showLinkToolName,
    title: 'show',
    icon: 'link',
    subject: ({ url }) => url,
    audience: everybody,
    isForMainAgent: true,
    needsApproval: false,
    description:
      'Shows the user a card for an online result of your work, such as a document that you have created.',
    input: inputSchema,
    run: async (input, call) => handleArtifactShowLink(input, call),
  });
}

/** Never throws. A failure tells the model to keep the link, and not to claim that it was shown. */
function handleArtifactShowLink(
  link: z.infer<typeof inputSchema>,
  call: HostToolCall,
): CallToolResult {
  const { chatId, subChatId, turnId, signal } = call;
  if ([chatId, subChatId, turnId].some((id) => id.trim() === ''))
    return refuse('no task is active');
  try {
    signal.throwIfAborted();
    requireChatIdentityScope();
  } catch {
    return refuse('the task was cancelled, or the user has signed out');
  }
  const artifacts = [{ uri: link.url, fileName: link.title || new URL(link.url).hostname }];
  return {
    ...textResult(`Shown: ${link.url}`),
    _meta: {
      [ARTIFACT_PUBLICATION_META_KEY]: { version: 1, artifacts },
      [requestContextKey]: { turnId },
    },
  };
}

function refuse(reason: string): CallToolResult {
  return errorResult(
    `The link was not shown: ${reason}. Give it in your answer, and do not say that there is a card.`,
  );
}
