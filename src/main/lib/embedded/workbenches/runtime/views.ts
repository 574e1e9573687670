import { getLanguage } from '#main/lib/desktop/language.ts';
import { toFrameAddress } from '#main/lib/files/viewing/enclosing-page.ts';
import { getMcpApps } from '#main/lib/mcp/apps/mcp-apps.ts';
import type { Page } from '#platform/shell/api.ts';
import type { McpAppFrame } from '#shared/embedded-apps/mcp-app-frames.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { WorkbenchView } from '#shared/workbenches/records.ts';
import { signInWorkbenchFrames } from '../../sign-on/sign-on.ts';
import { findActiveWorkbench } from './active-workbench.ts';
import type { ActiveWorkbench } from './types.ts';
import { getIdentityWorkbenchRuntime } from './workbench-service.ts';

/** Returns the pages of the conversation's workbench package. It is empty for a conversation without one. */
export async function listWorkbenchViews(subChatId: string): Promise<WorkbenchView[]> {
  const bound = await findActiveWorkbench(subChatId);
  if (!bound) return [];
  return describeViews(await getIdentityWorkbenchRuntime().ensure(bound.vadavorId));
}

/** Opens a page beside a conversation. Throws unless the conversation's package has it. */
export async function openWorkbenchView(
  scope: LocalIdentityScope,
  { subChatId, viewId }: { subChatId: string; viewId: string },
  page?: Page,
): Promise<McpAppFrame> {
  const bound = await findActiveWorkbench(subChatId);
  if (!bound) throw new CodedError('IDENTITY_WORKBENCH_NOT_BOUND');
  const runtime = getIdentityWorkbenchRuntime();
  const active = await runtime.ensure(bound.vadavorId);
  const view = describeViews(active).find((known) => known.viewId === viewId);
  if (!view) throw new CodedError('IDENTITY_WORKBENCH_RESOURCE_DENIED');
  const workspace = (await runtime.readWorkspace(subChatId))?.roots[0]?.path;
  const query = new URLSearchParams({ sessionId: subChatId, ...(workspace && { workspace }) });
  const frame = getMcpApps().views.openWorkbench(scope, {
    serverName: active.client.name,
    resourceUri: `${viewId}?${query}`,
    chatId: bound.chatId,
    subChatId,
    title: view.title,
    context: { sessionId: subChatId, workspace },
  });
  if (!frame) throw new CodedError('IDENTITY_WORKBENCH_MOUNT_UNAVAILABLE');
  if (page) {
    const { routeId, serverName } = frame;
    const signal = getMcpApps().views.getSignal(routeId);
    const opened = { page, routeId, serverName, sessionId: subChatId, signal };
    await signInWorkbenchFrames(active.workbench, opened);
  }
  return { ...frame, address: toFrameAddress(frame.address) };
}

function describeViews({ workbench, offer }: ActiveWorkbench): WorkbenchView[] {
  const { manifest, config } = workbench;
  const isChinese = getLanguage().startsWith('zh');
  const title = (isChinese && manifest.nameZh) || manifest.name;
  // All of these addresses stand for the same page.
  const [page] = config.staticUi?.resourceUris ?? [];
  return [
    ...(page === undefined ? [] : [{ viewId: page, title }]),
    ...offer.resources.flatMap((resource) =>
      resource.title === undefined || resource.uri === page
        ? []
        : [{ viewId: resource.uri, title: resource.title }],
    ),
  ];
}
