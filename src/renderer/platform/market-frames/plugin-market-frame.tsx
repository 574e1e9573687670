import type { MarketFrame } from '#shared/skills/enterprise-market.ts';
import { MarketIframeBridge } from './bridges.ts';
import { FrameLayout } from './frame-layout.tsx';
import { useMarketFrame } from './use-market-frame.ts';

interface PluginMarketFrameProps {
  frame: MarketFrame;
  kind: 'plugin' | 'expertKit';
  title: string;
}

/** Shows a market of plugins, with their skills and connectors, which is a web page. */
export function PluginMarketFrame({ frame, kind, title }: PluginMarketFrameProps) {
  const state = useMarketFrame({ frame, kind, Bridge: MarketIframeBridge });
  return <FrameLayout state={state} title={title} />;
}
