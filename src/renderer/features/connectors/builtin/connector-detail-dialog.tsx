import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useMarketTracking } from '#renderer/platform/market/tracking.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { BuiltinConnectorState } from '#shared/mcp/recommended.ts';
import { TALLYO_EVENTS } from '#shared/tracking-events/markets.ts';
import { getBuiltinDefinition } from './builtin-items.ts';

interface ConnectorDetailDialogProps {
  connectorId?: string;
  onClose: () => void;
}

/** Reports that the user looks at a built-in connector. */
export function useDetailTracking(connectorId: string | undefined): void {
  const trackEvent = useMarketTracking();
  const track = useEffectEvent((id: string) =>
    trackEvent({
      event_type: TALLYO_EVENTS.CONNECTORS_DETAIL_EXP,
      connector_id: id,
      source: 'builtin_detail',
    }),
  );
  useEffect(() => {
    if (connectorId) track(connectorId);
  }, [connectorId]);
}

/** Describes a built-in connector that has no page of its own. */
export function ConnectorDetailDialog({ connectorId, onClose }: ConnectorDetailDialogProps) {
  const builtin = useQuery(useRpc().mcp.listNativeConnectorGroups.queryOptions()).data;
  const capabilities = builtin?.find(({ id }) => id === connectorId)?.capabilities;
  if (!connectorId) return null;
  const { name, description } = getBuiltinDefinition(connectorId);
  return (
    <Dialog isOpen onClose={onClose} title={t(name)} description={t(description)}>
      <ConnectorDetailContent connectorId={connectorId} capabilities={capabilities} />
    </Dialog>
  );
}

const contents = new Map<string, readonly LabelKey[]>([
  ['browser', ['connector.builtin.browser.how']],
  ['kpw', ['connector.builtin.tool.how']],
  ['lark', ['connector.builtin.tool.how']],
  ['wecom', ['connector.builtin.tool.how']],
]);
const generalContent: readonly LabelKey[] = ['connector.builtin.other.how'];

/** Says what the agent can do with a built-in connector, and how the user sets it up. */
export function ConnectorDetailContent({
  connectorId,
  capabilities = [],
}: {
  connectorId: string;
  capabilities?: BuiltinConnectorState['capabilities'];
}) {
  const language = useAtomValue(languageAtom);
  return (
    <div className="flex flex-col gap-3">
      {(contents.get(connectorId) ?? generalContent).map((key, index) => (
        <p key={key} id={`${connectorId}-${index}`}>
          {t(key)}
        </p>
      ))}
      {capabilities.length > 0 && (
        <ul className="list-disc pl-5">
          {capabilities.map(({ id, displayName }) => (
            <li key={id}>{displayName[language] ?? displayName.en ?? id}</li>
          ))}
        </ul>
      )}
    </div>
  );
}
