import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { PanelLocale } from '../panel-context.tsx';
import { ConnectorDialog } from './connector-dialog.tsx';
import { describeConnector, type SpaceConnector } from './connector-records.ts';

interface ConfigureProps {
  assistantId: string;
  connectorKey: string;
  connector: SpaceConnector;
  canManage: boolean;
  locale: PanelLocale;
}

/** Opens the settings of an assistant's connector, or its description for those who cannot change it. */
export function TeamAssistantConnectorConfigure(props: ConfigureProps) {
  const { connectorKey, connector, canManage, locale } = props;
  const [isOpen, setIsOpen] = useState(false);
  const close = (): void => setIsOpen(false);
  const label = t('spaces.connectors.configure');
  return (
    <>
      <Button
        kind="quiet"
        size="small"
        aria-label={`${label} ${connector.name}`}
        aria-haspopup="dialog"
        onClick={() => setIsOpen(true)}
      >
        {label}
      </Button>
      {isOpen && canManage && (
        <ConnectorDialog {...props} key={connectorKey} locale={locale} onClose={close} />
      )}
      {isOpen && !canManage && (
        <Dialog
          isOpen
          title={connector.name}
          description={describeConnector(connector, locale)}
          onClose={close}
        >
          <p className="text-muted">{t('spaces.connectors.readOnly')}</p>
        </Dialog>
      )}
    </>
  );
}
