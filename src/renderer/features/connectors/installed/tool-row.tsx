import { useMutation } from '@tanstack/react-query';
import { ListRow } from '#renderer/platform/design/list.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { ConnectorToolState } from '#shared/mcp/connector.ts';
import { titleOfTool } from '#shared/mcp/tool-title.ts';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';

export function ToolRow({ serverName, tool }: { serverName: string; tool: ConnectorToolState }) {
  const { mcp } = useRpc();
  const setEnabled = useMutation({
    ...mcp.setConnectorToolEnabled.mutationOptions(),
    meta: { showsFailure: true },
    onError: (error) => toast.error(connectorFailureText(error)),
  });
  const { name: toolName, title = titleOfTool(toolName), description, enabled } = tool;
  return (
    <ListRow title={title} text={description}>
      <Switch
        label={title}
        isOn={setEnabled.isPending ? setEnabled.variables.enabled : enabled}
        onChange={(next) => setEnabled.mutate({ serverName, toolName, enabled: next })}
      />
    </ListRow>
  );
}
