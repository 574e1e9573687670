interface Figure {
  name: string;
  value: number;
  unit: 'ms' | 's' | 'MB' | 'kB' | '%' | '/s';
  /** What the machine does at best, measured in the same run. */
  baseline?: { name: string; value: number };
  /** What it should at least be. */
  aim?: number;
}

/** Prints a line of the table in README.md. */
export function report({ name, value, unit, baseline, aim }: Figure): void {
  const isMore = unit === '/s';
  const format = (amount: number): string => `${round(amount)} ${unit}`;
  const isMissed = aim !== undefined && (isMore ? value < aim : value > aim);
  const cells = [
    name.padEnd(58),
    format(value).padStart(11) + (isMissed ? ' !' : '  '),
    (aim === undefined ? '' : `${isMore ? '≥' : '≤'} ${format(aim)}`).padStart(11),
    (baseline ? format(baseline.value) : '').padStart(11),
    (baseline ? round(value / baseline.value) : '').padStart(6),
    baseline?.name ?? '',
  ];
  console.log(`| ${cells.join(' | ')} |`);
}

function round(amount: number): string {
  if (amount >= 1000) return Math.round(amount).toLocaleString('en');
  return String(Number(amount.toPrecision(amount >= 100 ? 3 : 2)));
}

export function quantile(values: readonly number[], part: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * part))] ?? NaN;
}
