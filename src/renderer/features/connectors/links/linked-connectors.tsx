import { useEffect, useState } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import type { LinkedConnector } from '#shared/desktop-api.ts';

const LinkedConnectorDialog = lazyWithTexts(() => import('./linked-connector-dialog.tsx'));

/** Asks the user about a connector that a link proposes. */
export function LinkedConnectors() {
  const [proposal, setProposal] = useState<LinkedConnector>();
  useEffect(
    () =>
      getDesktopApi().onDeeplinkMcpAdd?.((next) => {
        // Another link must not change the question that the user is about to answer.
        setProposal((open) => open ?? next);
      }),
    [],
  );
  return (
    proposal && <LinkedConnectorDialog proposal={proposal} onClose={() => setProposal(undefined)} />
  );
}
