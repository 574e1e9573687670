import type { ReactNode } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { formatCount } from '#renderer/platform/locale/format.ts';

type Values = Record<string, string | number>;

export interface CardBadge {
  badge?: string;
  badgeTone?: keyof typeof badgeTones;
  badgeUrl?: string;
}

/** Stands in for the emphasised value while a template is filled. No translation contains it. */
const marker = '\u{E000}';

const badgeTones = {
  success: 'bg-success-soft text-success',
  warning: 'bg-warning-soft text-warning',
  danger: 'bg-danger-soft text-danger',
};

/** Fills a template such as "{used} of {total}" and emphasises the value of `key`. */
export function renderCardValueTemplate(
  template: string,
  key: string,
  value: string | number,
  others: Values = {},
): ReactNode {
  const values: Values = { ...others, [key]: marker };
  const filled = template.replaceAll(/\{(\w+)\}/g, (placeholder, name: string) =>
    format(values[name] ?? placeholder),
  );
  const [before, ...after] = filled.split(marker);
  return (
    <span className="text-muted">
      {before}
      {after.length > 0 && (
        <span className="font-semibold text-ink tabular-nums">{format(value)}</span>
      )}
      {after.join(format(value))}
    </span>
  );
}

export function renderUsedWithEmphasis(
  template: string,
  used: number,
  total: number,
  percentage: number,
): ReactNode {
  return renderCardValueTemplate(template, 'used', used, { total, percentage: String(percentage) });
}

export function renderRemainingWithEmphasis(template: string, remaining: number): ReactNode {
  return renderCardValueTemplate(template, 'remaining', Math.max(0, remaining));
}

export function renderMetricUsed(...args: Parameters<typeof renderUsedWithEmphasis>): ReactNode {
  return <span className="align-baseline text-small">{renderUsedWithEmphasis(...args)}</span>;
}

export function renderBadge({ badge, badgeTone = 'success', badgeUrl }: CardBadge): ReactNode {
  if (!badge) return null;
  const className = classNames('rounded-full px-2 py-0.5 text-small', badgeTones[badgeTone]);
  if (!badgeUrl) return <span className={className}>{badge}</span>;
  return (
    <a
      href={badgeUrl}
      target="_blank"
      rel="noopener noreferrer"
      className={className}
      onClick={(event) => event.stopPropagation()}
    >
      {badge}
    </a>
  );
}

function format(value: string | number): string {
  return typeof value === 'number' ? formatCount(value) : value;
}
