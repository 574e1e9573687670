import { useQuery, type UseQueryResult } from '@tanstack/react-query';
import { ExternalLink, Plug } from 'lucide-react';
import { type ComponentProps, type ReactNode, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { confirmDiscard } from '#renderer/platform/design/form-dialog.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { RequestText } from '#renderer/platform/design/request-text.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';
import {
  findMissingParameters,
  ParameterFields,
  toFilledValues,
} from '#renderer/platform/connectors/parameter-fields.tsx';
import { InstallButton } from '#renderer/platform/market/install-button.tsx';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { MarketIcon } from '#renderer/platform/market/market-icon.tsx';
import { describeServer } from '#shared/mcp/describe-server.ts';
import type { MarketServer, PublicConnectorDetail } from '#shared/mcp/market.ts';
import { findConnectorMark } from './connector-marks.ts';
import { ProgramNotice } from './program-notice.tsx';
import { InstalledStep } from './installed-step.tsx';
import { type InstallationTarget, useInstallation } from './use-installation.ts';

interface MarketDetailDialogProps {
  resourceId: string;
  onClose: () => void;
}

/** Describes a connector of the public market, asks for the values that it needs, and installs it. */
export function MarketDetailDialog({ resourceId, onClose }: MarketDetailDialogProps) {
  const { mcp } = useRpc();
  const detail = useQuery(mcp.getPublicConnectorDetail.queryOptions({ resourceId }));
  const hosted = useQuery(mcp.listComposioConnectors.queryOptions()).data?.find(
    ({ id }) => id === resourceId,
  );
  const offer = detail.data && { ...detail.data, ...(hosted && { installed: hosted.installed }) };
  return (
    <ConnectorOfferDialog
      offer={offer}
      placeholder={<Awaited query={detail} />}
      target={{
        serverId: offer?.serverKey ?? '',
        marketResourceId: resourceId,
        hostedId: hosted?.id,
      }}
      onClose={onClose}
    />
  );
}

function Awaited({ query }: { query: Pick<UseQueryResult, 'error' | 'refetch'> }) {
  const { error, refetch } = query;
  return error ? (
    <ErrorState error={error} onRetry={() => void refetch()} />
  ) : (
    <SkeletonLines label={t('design.loading')} />
  );
}

type ListedServer = Pick<
  MarketServer,
  | 'id'
  | 'name'
  | 'name_zh'
  | 'description'
  | 'description_zh'
  | 'iconUrl'
  | 'providerName'
  | 'parameters'
  | 'installed'
  | 'marketSource'
>;

/** Offers a connector of a market that lists whole definitions, such as the organisation's. */
export function ListedServerDialog(props: { server: ListedServer; onClose: () => void }) {
  const { server, onClose } = props;
  const { name_zh: nameZh, description_zh: descriptionZh, parameters = [], installed } = server;
  const offer = {
    ...server,
    serverKey: server.id,
    nameZh,
    descriptionZh,
    category: undefined,
    authType: 'none',
    parameters,
    installed: installed === true,
  };
  const marketSource = server.marketSource === 'enterprise' ? 'enterprise' : undefined;
  const target = { serverId: server.id, marketSource } as const;
  return <ConnectorOfferDialog offer={offer} target={target} onClose={onClose} />;
}

interface ConnectorOfferDialogProps {
  offer: PublicConnectorDetail | undefined;
  /** Shown until the offer is there. The dialog stays the same one, so that it can return the focus. */
  placeholder?: ReactNode;
  target: InstallationTarget;
  onClose: () => void;
}

function ConnectorOfferDialog(props: ConnectorOfferDialogProps) {
  const { offer, placeholder, target, onClose } = props;
  const localized = useLocalized();
  const [values, setValues] = useState<Record<string, string>>({});
  const [isChecked, setIsChecked] = useState(false);
  const installation = useInstallation(target, offer);
  const { install, awaited } = installation;
  if (!offer || awaited) {
    return (
      <Dialog isOpen onClose={onClose} title={t('connectors.title')}>
        {awaited ? <Awaited query={awaited} /> : placeholder}
      </Dialog>
    );
  }
  const { serverKey, parameters } = offer;
  const name = localized(offer.name, offer.nameZh);
  const readme = localized(offer.readme, offer.readmeZh);
  const isInstalled = offer.installed || install.isSuccess;
  const isEdited = !isInstalled && Object.values(values).some(Boolean);
  const leave = async (): Promise<void> => {
    if (!isEdited || (await confirmDiscard())) onClose();
  };

  const handleInstall = (): void => {
    setIsChecked(true);
    if (findMissingParameters(parameters, values).length > 0) return;
    install.mutate(toFilledValues(values));
  };
  return (
    <Dialog
      isOpen
      onClose={() => void leave()}
      ignoresOutsideClicks={isEdited}
      title={name}
      width={readme ? 'wide' : 'normal'}
      footer={
        isInstalled ? (
          <Button onClick={onClose}>{t('common.close')}</Button>
        ) : (
          <InstallButton
            isPrimary
            name={name}
            state={install.isPending ? 'installing' : 'available'}
            onInstall={handleInstall}
          />
        )
      }
    >
      <div className="flex flex-col gap-4">
        <OfferSummary offer={offer} />
        {isInstalled && <InstalledStep serverName={serverKey} />}
        {target.hostedId !== undefined && install.isSuccess && (
          <p>{t('connectors.market.ready')}</p>
        )}
        {!isInstalled && <InstallationNotes offer={offer} installation={installation} />}
        {!isInstalled && (
          <ParameterForm
            parameters={parameters}
            values={values}
            isChecked={isChecked}
            onChange={setValues}
            onSubmit={handleInstall}
          />
        )}
        {install.error && (
          <p role="alert" className="wrap-anywhere text-danger">
            {connectorFailureText(install.error)}
          </p>
        )}
        {readme && <Markdown text={readme} />}
      </div>
    </Dialog>
  );
}

/** Names what is offered, with the provider's page. */
function OfferSummary({ offer }: { offer: PublicConnectorDetail }) {
  const { serverKey, providerName, homepageUrl } = offer;
  const localized = useLocalized();
  return (
    <div className="flex items-start gap-3">
      <MarketIcon
        url={offer.iconUrl}
        fallback={Plug}
        name={localized(offer.name, offer.nameZh)}
        mark={findConnectorMark(serverKey, offer.category?.code)}
      />
      <div className="min-w-0">
        <p>{localized(offer.description, offer.descriptionZh)}</p>
        {homepageUrl && (
          <Button
            kind="quiet"
            size="small"
            icon={ExternalLink}
            className="-ml-2.5"
            onClick={() => void openExternal(homepageUrl)}
          >
            {providerName ?? new URL(homepageUrl).host}
          </Button>
        )}
      </div>
    </div>
  );
}

type ParameterFormProps = ComponentProps<typeof ParameterFields> & { onSubmit: () => void };

/** Asks for the values that the connector needs. Enter installs it. */
function ParameterForm({ onSubmit, ...fields }: ParameterFormProps) {
  return (
    <form
      className="flex flex-col gap-4 empty:hidden"
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    >
      <ParameterFields {...fields} />
    </form>
  );
}

interface InstallationNotesProps {
  offer: PublicConnectorDetail;
  installation: ReturnType<typeof useInstallation>;
}

/** Says what the connector runs or reaches, and what it needs, before the user installs it. */
function InstallationNotes({ offer, installation }: InstallationNotesProps) {
  const { config, program, installProgram } = installation;
  const name = useLocalized()(offer.name, offer.nameZh);
  const description = config && describeServer(config, t);
  return (
    <>
      {description?.subject && (
        <section>
          <h3 className="mb-1.5 font-medium">
            {t(config?.url === undefined ? 'connectors.market.runs' : 'connectors.market.reaches')}
          </h3>
          <RequestText {...description} />
        </section>
      )}
      {program && <ProgramNotice program={program} hasFailed={installProgram.isError} />}
      {offer.authType === 'oauth' && (
        <p className="text-small text-muted">{t('connectors.market.signsIn', { name })}</p>
      )}
    </>
  );
}
