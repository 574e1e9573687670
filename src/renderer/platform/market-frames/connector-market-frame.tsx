import type { MarketFrame } from '#shared/skills/enterprise-market.ts';
import { ConnectorMarketBridge } from './bridges.ts';
import { FrameLayout } from './frame-layout.tsx';
import { useMarketFrame } from './use-market-frame.ts';

interface ConnectorMarketFrameProps {
  frame: MarketFrame;
  title: string;
  /** Called after the page has changed connectors. */
  onConnectorsChanged?: () => void;
}

/** Shows the organisation's connector market, which is a web page. */
export function ConnectorMarketFrame(props: ConnectorMarketFrameProps) {
  const { frame, title, onConnectorsChanged } = props;
  const state = useMarketFrame({
    frame,
    kind: 'connector',
    Bridge: ConnectorMarketBridge,
    host: { onConnectorsChanged },
  });
  return <FrameLayout state={state} title={title} />;
}
