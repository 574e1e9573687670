import { TriangleAlert } from 'lucide-react';
import { cardFrame } from '#renderer/platform/design/card.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { Status, type StatusTone } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';

const labels = new Map<string, LabelKey>([
  ['connected', 'mcp.status.connected'],
  ['ready', 'mcp.status.ready'],
  ['failed', 'mcp.status.failed'],
  ['needs-auth', 'mcp.status.needsAuth'],
  ['pending', 'mcp.status.pending'],
  ['discovering', 'mcp.status.discovering'],
  ['unhealthy', 'mcp.status.unhealthy'],
  ['needs-setup', 'mcp.status.needsSetup'],
  ['disabled', 'mcp.status.disabled'],
]);

/** Returns the status in words. One that this version does not know is shown as it is. */
export function connectorStatusLabel(
  status: string,
  translate: (key: LabelKey) => string = t,
): string {
  const key = labels.get(status);
  return key ? translate(key) : status;
}

const tones: Record<ConnectorState['status'], StatusTone> = {
  disabled: 'off',
  pending: 'busy',
  connected: 'ok',
  unhealthy: 'warning',
  failed: 'error',
  'needs-auth': 'warning',
  discovering: 'busy',
  'needs-setup': 'warning',
};

/** Shows the connector's status in words, with the number of tools that the agent may use. */
export function ConnectorStatusLine({ connector }: { connector: ConnectorState }) {
  const { status, tools } = connector;
  return (
    <Status tone={tones[status]}>
      {status === 'discovering' ? t('connectors.signIn.waiting') : connectorStatusLabel(status)}
      {status === 'connected' && tools.length > 0 && ` · ${countTools(tools)}`}
    </Status>
  );
}

function countTools(tools: ConnectorState['tools']): string {
  const count = tools.length;
  const enabled = tools.filter((tool) => tool.enabled).length;
  return enabled === count
    ? t('connectors.tools', { count })
    : t('connectors.toolsOn', { enabled, count });
}

/** Marks a status that needs attention or will pass. The others have no mark. */
export function ConnectorStatusIndicator({ status, label }: { status: string; label?: string }) {
  if (status === 'pending' || status === 'discovering') {
    return (
      <span className="inline-flex items-center gap-1.5">
        <Spinner size={12} />
        {label}
      </span>
    );
  }
  if (status === 'needs-setup' || status === 'unhealthy') {
    return <TriangleAlert size={14} className="text-warning" aria-hidden />;
  }
  return status === 'failed' ? (
    <span className="mx-0.5 size-2 rounded-full bg-danger" aria-hidden />
  ) : null;
}

/** Holds the place of the connectors while they load. */
export function ConnectorListSkeleton() {
  return (
    <div role="status" aria-label={t('design.loading')} className="animate-pulse">
      <div className="mb-3 h-4 w-32 rounded-control bg-sunken" />
      <div className="flex flex-col gap-2">
        {[1, 2, 3, 4].map((card) => (
          <div key={card} className={`h-14 ${cardFrame}`} />
        ))}
      </div>
    </div>
  );
}
