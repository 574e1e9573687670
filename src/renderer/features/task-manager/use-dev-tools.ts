import { useEffect, useRef } from 'react';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { DevToolsEvent } from '#shared/task-manager.ts';

export type DevToolsRow =
  | { kind: 'page'; pageId: number; frameId?: string }
  | { kind: 'node'; workerId?: string; processDebuggerId?: string; executionUnitId?: string };

const failures = {
  page: { DEVTOOLS_NOT_OPENED: 'taskManager.devtoolsFailed' },
  node: { DEVTOOLS_NOT_OPENED: 'taskManager.nodeDevtoolsFailed' },
} as const;

interface Deps {
  api: RpcApi['taskManager'];
  /** Returns false once the user has left the screen. */
  isShown: () => boolean;
  showFailure: (kind: DevToolsRow['kind']) => void;
}

/** Opens the developer tools of a row and tells the user if that fails. */
export async function openDevTools(row: DevToolsRow, deps: Deps): Promise<void> {
  const { api, isShown, showFailure } = deps;
  const track = (event: DevToolsEvent): void => void api.track.mutate(event).catch(() => {});
  track({ name: `${row.kind}_devtools_clk` });
  const success = await request(row, api).then(
    (answer) => answer.success,
    () => false,
  );
  if (!isShown()) return;
  track({ name: `${row.kind}_devtools_result`, result: success ? 'success' : 'failed' });
  if (!success) showFailure(row.kind);
}

function request(row: DevToolsRow, api: RpcApi['taskManager']): Promise<{ success: boolean }> {
  if (row.kind === 'page') {
    const { pageId: webContentsId, frameId } = row;
    return api.openPageDevTools.mutate({ webContentsId, ...(frameId && { frameId }) });
  }
  const { workerId, processDebuggerId, executionUnitId } = row;
  if (workerId) return api.openNodeDevTools.mutate({ workerId });
  if (!processDebuggerId) return api.openNodeDevTools.mutate({});
  return api.openNodeDevTools.mutate({
    processDebuggerId,
    ...(executionUnitId && { executionUnitId }),
  });
}

export function useDevTools(): (row: DevToolsRow) => void {
  const { taskManager: api } = usePageServices().openRpc;
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return (row) =>
    void openDevTools(row, {
      api,
      isShown: () => isShown.current,
      showFailure: (kind) => showErrorToast(new Error('DEVTOOLS_NOT_OPENED'), failures[kind]),
    });
}
