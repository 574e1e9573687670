import { useAtomValue } from 'jotai';
import { useEffect, useEffectEvent, useRef } from 'react';
import type { BridgeHost, PendingShare } from '#shared/market-bridge/bridge-host.ts';
import { getThemeFamily } from '#shared/market-bridge/theme-family.ts';
import type { MarketFrame } from '#shared/skills/enterprise-market.ts';
import { t } from '../locale/t.ts';
import { resolvedThemeAtom } from '../theme/theme.ts';
import { EnterpriseMarketBridge, SkillCenterBridge } from './bridges.ts';
import { FrameLayout } from './frame-layout.tsx';
import { createPendingShareDelivery } from './pending-share-delivery.ts';
import { useMarketFrame } from './use-market-frame.ts';

interface SkillCenterFrameProps {
  frame: MarketFrame;
  /** Whether the page is the organisation's whole market, which can also start tasks and manage connectors. */
  isWholeMarket?: boolean;
  /** A shared skill that the page shall offer to install. */
  pendingShare?: PendingShare;
  onShareConsumed?: (shareId: string) => void;
  navigateSkillCenter?: BridgeHost['navigateSkillCenter'];
}

/** Shows the organisation's skill market, which is a web page. */
export function SkillCenterFrame(props: SkillCenterFrameProps) {
  const { frame, isWholeMarket, pendingShare } = props;
  const theme = useAtomValue(resolvedThemeAtom);
  const delivery = useRef<ReturnType<typeof createPendingShareDelivery>>(null);
  const readPendingShare = useEffectEvent(() => pendingShare);
  const navigate = useEffectEvent<NonNullable<BridgeHost['navigateSkillCenter']>>((target) =>
    props.navigateSkillCenter?.(target),
  );
  const consume = useEffectEvent((id: string) => props.onShareConsumed?.(id));
  const state = useMarketFrame({
    frame,
    kind: 'skill',
    Bridge: isWholeMarket ? EnterpriseMarketBridge : SkillCenterBridge,
    host: {
      navigateSkillCenter: (target) => navigate(target),
      pendingShare: () => readPendingShare(),
      finishShareDelivery: () => delivery.current?.finish(),
    },
  });
  const { bridgeRef, loading } = state;
  const shareId = pendingShare?.shareId;
  useEffect(() => {
    if (loading) return undefined;
    const { start, cancel, finish } = createPendingShareDelivery({
      timers: {
        setTimeout: (run, delayMs) => window.setTimeout(run, delayMs),
        clearTimeout: (timer) => window.clearTimeout(timer as number),
      },
      deliver: (id) => {
        const bridge = bridgeRef.current;
        if (!bridge || bridge.isDisposed) return false;
        bridge.send('skill.pendingShare', { shareId: id });
        return true;
      },
      consumePendingShareId: (id) => consume(id),
    });
    delivery.current = { start, cancel, finish };
    start({ shareId });
    return cancel;
  }, [bridgeRef, loading, shareId]);
  return (
    <FrameLayout state={state} title={t('skills.title')} colorScheme={getThemeFamily(theme)} />
  );
}
