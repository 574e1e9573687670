import { AtSign, Plug, Plus } from 'lucide-react';
import { draftInTask, useDraftAccess } from '#renderer/platform/composer/draft.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { MarketIcon } from '#renderer/platform/market/market-icon.tsx';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { type AssistantConnector, AssistantConnectorCatalog } from './connector-catalog.tsx';
import { WecomRow } from './wecom-row.tsx';

/** Lists the connectors beside the conversation with the assistant. */
export default function ConnectorsTab({ chat, subChatId, isActive }: PanelTabProps) {
  const draft = useDraftAccess(draftInTask(chat.id, subChatId, false));
  const mention = ({ name, mention: token = '' }: AssistantConnector): void => {
    const label = `@${name}`;
    draft.change((now) => ({
      ...now,
      text: `${now.text.trimEnd()} ${label} `.trimStart(),
      mentions: [...now.mentions, { label, token }],
      userMessageId: undefined,
    }));
  };
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-y-auto px-4 pt-1 pb-6">
      <AssistantConnectorCatalog active visible={isActive}>
        {({ connectors, onManageConnectors }) => (
          <>
            <div className="mb-4 flex flex-wrap items-center gap-3">
              <p className="min-w-48 flex-1 text-muted">{t('personalAssistant.connectors.text')}</p>
              <Button icon={Plus} onClick={onManageConnectors}>
                {t('personalAssistant.connectors.open')}
              </Button>
            </div>
            {!connectors && <SkeletonLines label={t('design.loading')} />}
            <WecomRow />
            {connectors?.length === 0 && (
              <EmptyState icon={Plug} title={t('personalAssistant.connectors.empty')} />
            )}
            {connectors && connectors.length > 0 && (
              <List label={t('personalAssistant.connectors')} isLabelHidden>
                {connectors.map((connector) => (
                  <ConnectorRow key={connector.id} connector={connector} onMention={mention} />
                ))}
              </List>
            )}
          </>
        )}
      </AssistantConnectorCatalog>
    </div>
  );
}

interface ConnectorRowProps {
  connector: AssistantConnector;
  onMention: (connector: AssistantConnector) => void;
}

function ConnectorRow({ connector, onMention }: ConnectorRowProps) {
  const { name, description, iconSource, connected, pending, mention, onConfigure } = connector;
  return (
    <ListRow
      picture={<MarketIcon url={iconSource} fallback={Plug} name={name} />}
      title={name}
      text={
        mention === undefined ? (
          t('personalAssistant.connectors.local')
        ) : connected ? (
          <Status tone="ok">{t('personalAssistant.connectors.connected')}</Status>
        ) : pending ? (
          <Status tone="busy">{t('personalAssistant.connectors.pending')}</Status>
        ) : (
          description
        )
      }
      onOpen={onConfigure}
    >
      {mention !== undefined && (
        <IconButton
          icon={AtSign}
          label={t('personalAssistant.connectors.mention', { name })}
          onClick={() => onMention(connector)}
        />
      )}
    </ListRow>
  );
}
