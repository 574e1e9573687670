interface Widths {
  containerWidth: number;
  /** One width per market, in order. */
  marketWidths: readonly number[];
  /** The width of the control that opens the remaining markets. */
  overflowWidth: number;
  /** The width of a control after the chips, or 0. */
  trailingWidth: number;
  gapWidth?: number;
}

/** Returns how many leading markets fit in the row. The others move into the overflow control. */
export function countVisibleMarkets(widths: Widths): number {
  const [container, overflow, trailing, gap] = [
    widths.containerWidth,
    widths.overflowWidth,
    widths.trailingWidth,
    widths.gapWidth ?? 0,
  ].map((width) => Math.max(0, width)) as [number, number, number, number];
  const marketWidths = widths.marketWidths.map((width) => Math.max(0, width));
  const fits = (count: number, hasOverflow: boolean): boolean => {
    const shown = count + Number(hasOverflow) + Number(trailing > 0);
    const chips = marketWidths.slice(0, count).reduce((sum, width) => sum + width, 0);
    const controls = (hasOverflow ? overflow : 0) + trailing;
    return chips + controls + gap * Math.max(0, shown - 1) <= container;
  };
  if (fits(marketWidths.length, false)) return marketWidths.length;
  for (let count = marketWidths.length - 1; count > 0; count -= 1) {
    if (fits(count, true)) return count;
  }
  return 0;
}
