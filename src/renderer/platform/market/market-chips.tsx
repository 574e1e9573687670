import { ChevronDown } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { classNames } from '../design/class-names.ts';
import { Menu } from '../design/menu.tsx';
import type { MarketSwitcher } from './market-switcher.ts';
import { countVisibleMarkets } from './visible-markets.ts';

const gap = 6;
const chip =
  'h-7 shrink-0 rounded-full border border-line px-3 text-small whitespace-nowrap text-muted transition-colors hover:border-line-strong hover:text-ink aria-pressed:border-accent aria-pressed:bg-accent-soft aria-pressed:text-ink';

/** Shows as many markets as fit in a row, and the others in a menu. */
export function MarketChips({ switcher }: { switcher: MarketSwitcher }) {
  const { value, label, overflowLabel, options, change } = switcher;
  const row = useRef<HTMLDivElement>(null);
  const ruler = useRef<HTMLDivElement>(null);
  const [visibleCount, setVisibleCount] = useState(options.length);
  const names = options.map((option) => option.label).join('\n');
  useLayoutEffect(() => {
    const measure = (): void => {
      const widths = Array.from(ruler.current?.children ?? [], (item) => item.clientWidth + 2);
      const overflowWidth = widths.pop() ?? 0;
      setVisibleCount(
        countVisibleMarkets({
          containerWidth: row.current?.clientWidth ?? 0,
          marketWidths: widths,
          overflowWidth,
          trailingWidth: 0,
          gapWidth: gap,
        }),
      );
    };
    measure();
    const observer = new ResizeObserver(measure);
    if (row.current) observer.observe(row.current);
    return () => observer.disconnect();
  }, [names, overflowLabel]);
  const hidden = options.slice(visibleCount);
  const chosen = hidden.find(({ id }) => id === value);
  return (
    <div ref={row} role="group" aria-label={label} className="relative mb-4 flex gap-1.5">
      {options.slice(0, visibleCount).map((option) => (
        <button
          key={option.id}
          type="button"
          aria-pressed={option.id === value}
          className={chip}
          onClick={() => change(option.id)}
        >
          {option.label}
        </button>
      ))}
      {hidden.length > 0 && (
        <Menu
          entries={hidden.map((option) => ({
            label: option.label,
            isChecked: option.id === value,
            onSelect: () => change(option.id),
          }))}
        >
          <button
            type="button"
            className={classNames(chip, 'flex min-w-0 items-center gap-1')}
            {...(chosen && { 'aria-pressed': true })}
          >
            <span className="truncate">{chosen?.label ?? overflowLabel}</span>
            <ChevronDown size={12} aria-hidden />
          </button>
        </Menu>
      )}
      <div ref={ruler} aria-hidden className="invisible absolute flex h-0 overflow-hidden">
        {options.map((option) => (
          <span key={option.id} className={chip}>
            {option.label}
          </span>
        ))}
        <span className={classNames(chip, 'pr-7')}>{overflowLabel}</span>
      </div>
    </div>
  );
}
