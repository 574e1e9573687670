import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { ARTIFACT_PUBLICATION_META_KEY } from '#shared/artifacts/publications.ts';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';
import type { BuiltinTool } from '../registry/builtin-tool-registry.ts';
import { everybody } from '../registry/tool-declaration.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { errorResult, textResult, toInputSchema } from '../registry/tool-results.ts';

export const showLinkToolName = 'nuvikwork_artifact_show_link';

const requestContextKey = 'nuvikwork/artifactLinkRequest';
const inputSchema = z.object({
  url: z.string().refine(isSafeArtifactLinkUrl),
  title: z.string().max(200).optional(),
});

export function createShowLinkTool(): BuiltinTool {
  return {
    name: showLinkToolName,
    title: 'show',
    icon: 'link',
    subject: ({ url }) => url,
    audience: everybody,
    needsApproval: false,
    description:
      'Shows the user a card for an online result of your work, such as a document that you have created.',
    inputSchema: toInputSchema(inputSchema),
    run: async (input, call) => handleArtifactShowLink(input, call),
  };
}

/** Never throws. A failure tells the model to keep the link, and not to claim that it was shown. */
function handleArtifactShowLink(
  input: Record<string, unknown>,
  call: HostToolCall,
): CallToolResult {
  const { chatId, subChatId, turnId, signal } = call;
  const { data: link } = inputSchema.safeParse(input);
  if (!link) return errorResult('链接展示请求失败：URL 无效或超出限制。请保留原始业务结果及链接。');
  if ([chatId, subChatId, turnId].some((id) => id.trim() === ''))
    return refuse('当前活动任务上下文不可用');
  try {
    signal.throwIfAborted();
    requireChatIdentityScope();
  } catch {
    return refuse('任务已取消或身份状态已变化');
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
    `链接展示请求未接受：${reason}。请保留原始业务结果及链接，不要声称已登记或展示。`,
  );
}
