import { useEffect, useEffectEvent, useState } from 'react';
import { useIdentityReading } from '#renderer/platform/identity/page-context.ts';
import type { PendingShare } from '#shared/market-bridge/bridge-host.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import type { SkillMarketPageView } from '../organisation/page-mode.ts';
import { resolveSkillShareIntent, type SkillSharePayload } from './share-intent.ts';
import { SharedSkillDialog } from './shared-skill-dialog.tsx';

interface ShareLinkHandlerProps {
  view: MainView<'skills'>;
  /** How the organisation's market is shown. As a web page, it installs its own shares. */
  marketKind: SkillMarketPageView['kind'];
  onFramedShare: (share: PendingShare) => void;
  onInstalled: (folderName: string) => void;
}

/** Follows a link to a shared skill that has opened this view. */
export function ShareLinkHandler(props: ShareLinkHandlerProps) {
  const { view, marketKind, onInstalled } = props;
  const reading = useIdentityReading();
  const isSignedIn = reading.kind === 'known' && reading.account.loggedIn;
  const { shareId, enterpriseInstallToken } = view;
  const [payload, setPayload] = useState<SkillSharePayload>();
  const isNew =
    payload?.shareId !== shareId || payload?.enterpriseInstallToken !== enterpriseInstallToken;
  if (shareId && isNew) setPayload({ mode: 'share', shareId, enterpriseInstallToken });
  useEffect(() => {
    // The token is valid once, so neither the address nor the history keeps it.
    if (shareId) mainNavigation.navigate({ type: 'skills' }, { replace: true });
  }, [shareId]);

  const intent = payload && resolveSkillShareIntent(isSignedIn, payload);
  const pendingShare = intent?.type === 'skills-navigation' ? intent.pendingShare : undefined;
  const isFramed = pendingShare !== undefined && marketKind === 'legacy-iframe';
  const passToFrame = useEffectEvent(() => {
    if (pendingShare) props.onFramedShare(pendingShare);
  });
  useEffect(() => {
    if (isFramed) passToFrame();
  }, [isFramed, payload]);

  const isUndecided = pendingShare !== undefined && (isFramed || marketKind === 'loading');
  const isIgnored = intent?.type === 'defer' || intent?.type === 'reject-enterprise-share';
  if (!payload || isUndecided || isIgnored) return null;
  const close = (): void => setPayload(undefined);
  return (
    <SharedSkillDialog
      {...payload}
      onClose={close}
      onInstalled={(folderName) => {
        close();
        onInstalled(folderName);
      }}
    />
  );
}
