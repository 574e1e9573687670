import { useMutation } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { ConfirmDialog } from '#renderer/platform/design/confirm.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { useDiagnosis } from './use-diagnosis.ts';

/** A plugin brings the same connector as the one that the user has switched on. */
interface ConnectorConflict {
  serverName: string;
  conflictPluginFolder: string;
  conflictConnectorId: string;
}

interface ConnectorConfirmDialogs {
  dialogs: ReactNode;
  /** Asks which connector to use if a plugin brings the same one. */
  checkConflict: (connector: ConnectorState) => void;
  /** Lets the agent look for the reason why a connector fails. */
  diagnose: (connector: ConnectorState) => void;
}

/** Returns the two questions of the connectors page, and the actions that may ask them. */
export function useConnectorConfirmDialogs(): ConnectorConfirmDialogs {
  const { mcp } = useRpc();
  const [conflict, setConflict] = useState<ConnectorConflict>();
  const resolve = useMutation(mcp.resolveMcpEnableConflict.mutationOptions());
  const diagnosis = useDiagnosis();

  const checkConflict = async ({ name, displayName }: ConnectorState): Promise<void> => {
    const found = await mcp.checkMcpEnableConflict.query({ connectorId: name });
    if (found.hasConflict) setConflict({ ...found, serverName: displayName });
  };
  const answerConflict = (isAgreed: boolean): void => {
    if (isAgreed && conflict) {
      const { conflictPluginFolder, conflictConnectorId } = conflict;
      resolve.mutate({ conflictPluginFolder, conflictConnectorId, resolution: 'mcp' });
    }
    setConflict(undefined);
  };
  const dialogs = (
    <>
      {conflict && (
        <ConfirmDialog
          key="mcp-conflict"
          question={{
            title: t('plugins.connectorConflict.title'),
            text: t('plugins.mcpEnableConflict.description', {
              serverName: conflict.serverName,
              pluginFolder: conflict.conflictPluginFolder,
            }),
            cancel: t('plugins.mcpEnableConflict.usePlugin'),
            action: t('plugins.mcpEnableConflict.useMcp'),
            answer: answerConflict,
          }}
        />
      )}
      {diagnosis.isAskingForVm && (
        <ConfirmDialog
          key="vm-diagnosis"
          question={{
            title: t('mcp.diagnoseVmConfirm.title'),
            text: t('mcp.diagnoseVmConfirm.description'),
            cancel: t('mcp.diagnoseVmConfirm.cancel'),
            action: t('mcp.diagnoseVmConfirm.confirm'),
            answer: diagnosis.answerVmQuestion,
          }}
        />
      )}
    </>
  );
  return {
    dialogs,
    // The connector is on already; without an answer both stay as they are.
    checkConflict: (connector) => void checkConflict(connector).catch(() => undefined),
    diagnose: diagnosis.start,
  };
}
