import { Mail, ShieldCheck } from 'lucide-react';
import { type ComponentType, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  DetailPage,
  DetailSection,
  FoldedSection,
} from '#renderer/platform/market/detail-page.tsx';
import { MarketIconGradient } from '#renderer/platform/market/stacked-icon.tsx';
import { AccountGroup } from './account-group.tsx';
import { PartsGroup } from './parts-group.tsx';
import {
  type AccountService,
  type AccountStatus,
  describeAccountStatus,
  useAccountChange,
  useAccountStatus,
} from './use-account-connector.ts';

interface AccountPageProps {
  service: AccountService;
  id: 'google' | 'ms365';
  /** Explains how the user creates an OAuth client, and saves it. */
  setUp: ComponentType<{ onSaved: () => void; onCancel?: () => void }>;
  onBack: () => void;
}

/** Sets up a connector to the user's account, and shows what the agent may do there. */
export function AccountPage({ service, id, setUp, onBack }: AccountPageProps) {
  const { status, error } = useAccountStatus(service);
  const name = t(`connector.builtin.${id}`);
  return (
    <DetailPage
      title={name}
      icon={Mail}
      facts={[status?.isVisible ? describeAccountStatus(status).text : undefined]}
      onBack={onBack}
    >
      <MarketIconGradient />
      <DetailSection title={t('accountConnectors.about')} text={t('accountConnectors.how')}>
        <p className="flex max-w-prose gap-2">
          <ShieldCheck size={16} className="mt-0.5 shrink-0 text-success" aria-hidden />
          {t('accountConnectors.asks')}
        </p>
      </DetailSection>
      {error ? <ErrorState error={error} /> : null}
      {!status && !error && <SkeletonLines label={t('design.loading')} />}
      {status?.isVisible === false && (
        <Notice tone="warning">{t('accountConnectors.notAllowed')}</Notice>
      )}
      {status?.isVisible && (
        <AccountSettings service={service} name={name} status={status} setUp={setUp} />
      )}
    </DetailPage>
  );
}

interface AccountSettingsProps extends Pick<AccountPageProps, 'service' | 'setUp'> {
  name: string;
  status: AccountStatus;
}

function AccountSettings({ service, name, status, setUp: SetUp }: AccountSettingsProps) {
  const { hasClient, enabled } = status;
  const { accountConnectors } = useRpc();
  const [isChanging, setIsChanging] = useState(false);
  const uninstall = useAccountChange(accountConnectors.uninstall.mutationOptions());
  const askToRemove = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('connectors.remove.title', { name }),
      text: t('accountConnectors.remove.text'),
      action: t('connectors.remove'),
      isDangerous: true,
    });
    if (isAgreed) uninstall.mutate({ service });
  };
  return (
    <>
      <WorkerFailure service={service} status={status} />
      {!hasClient || isChanging ? (
        <DetailSection title={t('connectors.setUp')} text={t('accountConnectors.setUp.text')}>
          <SetUp
            onSaved={() => setIsChanging(false)}
            onCancel={hasClient ? () => setIsChanging(false) : undefined}
          />
        </DetailSection>
      ) : (
        <AccountGroup
          service={service}
          status={status}
          onChangeClient={() => setIsChanging(true)}
        />
      )}
      <PartsGroup service={service} name={name} status={status} />
      {(hasClient || enabled) && (
        <Button isBusy={uninstall.isPending} onClick={() => void askToRemove()}>
          {t('accountConnectors.remove', { service: name })}
        </Button>
      )}
    </>
  );
}

/** Says why the program that speaks to the service does not run. */
function WorkerFailure({ service, status }: Pick<AccountSettingsProps, 'service' | 'status'>) {
  const { accountConnectors } = useRpc();
  const enable = useAccountChange(accountConnectors.setEnabled.mutationOptions());
  if (status.serverState !== 'error') return null;
  return (
    <div role="alert">
      <Notice
        tone="warning"
        action={
          <Button
            size="small"
            isBusy={enable.isPending}
            onClick={() => enable.mutate({ service, isEnabled: true })}
          >
            {t('common.retry')}
          </Button>
        }
      >
        {t('accountConnectors.workerFailed')}
      </Notice>
      <FoldedSection title={t('accountConnectors.workerFailed.details')}>
        <p className="selectable text-small wrap-anywhere text-muted">{status.lastError}</p>
      </FoldedSection>
    </div>
  );
}
