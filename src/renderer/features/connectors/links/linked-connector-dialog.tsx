import { useMutation, useQuery } from '@tanstack/react-query';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { RequestText } from '#renderer/platform/design/request-text.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { LinkedConnector } from '#shared/desktop-api.ts';
import { cutLine } from '#shared/chat-session/show-approval.ts';
import { describeServer } from '#shared/mcp/describe-server.ts';

interface LinkedConnectorDialogProps {
  proposal: LinkedConnector;
  onClose: () => void;
}

const maxNameLength = 100;

/** Shows what a link would add or change, and does it if the user agrees. */
export default function LinkedConnectorDialog({ proposal, onClose }: LinkedConnectorDialogProps) {
  const { mcp } = useRpc();
  const request = { serverName: proposal.name, entry: proposal.entry };
  const inspection = useQuery({
    ...mcp.inspectMcpDeeplink.queryOptions(request),
    retry: false,
    // The link may hold passwords.
    gcTime: 0,
  });
  const apply = useMutation({
    ...mcp.confirmMcpDeeplink.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess() {
      onClose();
      mainNavigation.navigate({ type: 'connectors', tab: 'installed' });
    },
  });
  const { data } = inspection;
  const error = apply.error ?? inspection.error;
  const isChange = data?.isChange === true;
  // A link can change nothing of a web service.
  const isKnown = isChange && data.config.url !== undefined;
  const name = cutLine(proposal.name, maxNameLength);
  const question = isChange ? 'connectors.link.change' : 'connectors.link.add';
  return (
    <Dialog
      isOpen
      isUnexpected
      onClose={onClose}
      title={t(isKnown ? 'connectors.link.known' : question, { name })}
      description={isKnown ? undefined : t('connectors.link.text')}
      footer={
        <>
          <Button onClick={onClose}>{t(isKnown ? 'common.close' : 'common.cancel')}</Button>
          {data && !isKnown && (
            <Button
              kind="primary"
              isBusy={apply.isPending}
              onClick={() => apply.mutate({ ...request, isChange })}
            >
              {t(isChange ? 'connectors.save' : 'connectors.import.action')}
            </Button>
          )}
        </>
      }
    >
      {data && <RequestText {...describeServer(data.config, t)} />}
      {error && (
        <p role="alert" className="mt-3 wrap-anywhere text-danger">
          {connectorFailureText(error)}
        </p>
      )}
    </Dialog>
  );
}
