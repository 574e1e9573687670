import { workspaceMode } from '#main/lib/data/chats/sub-chat-sessions.ts';
import type { WorkbenchPackages } from '#main/lib/chat-sessions/environment/policy-environment.ts';
import {
  activeVadavorId,
  deskComponentBinding,
} from '#main/lib/data/chats/managed-conversations.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { workbenchRegistry } from '../packages/registry.ts';
import type { WorkbenchPackage } from '../packages/types.ts';

/** The installed packages, as the turns of conversations need them. */
export const turnPackages: WorkbenchPackages = {
  init: () => workbenchRegistry.init(),
  get: (id) => toTurnPackage(workbenchRegistry.get(id)),
  resolveBinding({ persistedId, workspaceModeId, exclusive }) {
    if (exclusive) return { workspaceModeId };
    const persisted = persistedId === undefined ? undefined : workbenchRegistry.get(persistedId);
    const active = persisted?.enabled ? persisted : findDefault(workspaceModeId);
    return {
      persistedActiveVadavor: toTurnPackage(persisted),
      workspaceModeId,
      activeVadavorId: active?.manifest.id,
    };
  },
};

/** Returns the package that a conversation works with. Without one, most conversations have none. */
export async function findActiveWorkbench(
  subChatId: string,
): Promise<{ chatId: string; vadavorId: string } | undefined> {
  const subChat = getSubChatById(subChatId);
  if (!subChat) return undefined;
  await workbenchRegistry.init();
  const { activeVadavorId: vadavorId } = turnPackages.resolveBinding({
    persistedId: activeVadavorId.read(subChat.chat),
    workspaceModeId: workspaceMode.read(subChat),
    exclusive: deskComponentBinding.read(subChat.chat) !== undefined,
  });
  return vadavorId === undefined ? undefined : { chatId: subChat.chatId, vadavorId };
}

function findDefault(modeId: string | undefined): WorkbenchPackage | undefined {
  if (modeId === undefined) return undefined;
  return workbenchRegistry
    .list()
    .find(({ enabled, manifest }) => enabled && manifest.defaultWorkspaceModeIds?.includes(modeId));
}

function toTurnPackage(found: WorkbenchPackage | undefined) {
  if (!found) return undefined;
  const { manifest, ...rest } = found;
  return { ...rest, manifest: { ...manifest, version: manifest.version ?? '' } };
}
