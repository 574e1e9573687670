import { useIdentityReading } from '../identity/page-context.ts';
import { MARKET_EVENTS } from '#shared/tracking-events/markets.ts';
import { useMarketTracking } from './tracking.ts';

interface MarketSwitcherOptions<Market extends { id: string }> {
  markets: readonly Market[];
  selectedMarketId: string;
  onMarketChange: (id: string) => void;
  getMarketName: (market: Market) => string;
  /** Names the control that holds the markets for which there is no room. */
  otherMarketsLabel: string;
  marketSwitcherLabel: string;
}

/** Returns what a control needs with which the user changes the market. */
export function useMarketSwitcher<Market extends { id: string }>(
  options: MarketSwitcherOptions<Market>,
) {
  const { markets, selectedMarketId, onMarketChange, getMarketName } = options;
  const reading = useIdentityReading();
  const track = useMarketTracking();
  const isPremium = reading.kind === 'known' && reading.account.isBiz;
  const choices = markets.map((market) => ({ id: market.id, label: getMarketName(market) }));
  const nameOf = (id: string): string => choices.find((choice) => choice.id === id)?.label ?? '';
  return {
    value: selectedMarketId,
    label: options.marketSwitcherLabel,
    overflowLabel: options.otherMarketsLabel,
    options: choices,
    change: (id: string): void => {
      if (isPremium) {
        track({
          event_type: MARKET_EVENTS.SWITCH,
          previous_market_id: selectedMarketId,
          market_id: id,
          previous_market_name: nameOf(selectedMarketId),
          market_name: nameOf(id),
        });
      }
      onMarketChange(id);
    },
  };
}

export type MarketSwitcher = ReturnType<typeof useMarketSwitcher>;
