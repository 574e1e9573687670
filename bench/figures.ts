interface Figure {
  name: string;
  value: number;
  unit: 'ms' | 's' | 'MB' | 'kB' | '%' | '/s';
  /** The best that the machine can do, measured in the same run. */
  baseline?: { name: string; value: number };
  /** The target value. */
  aim?: number;
}

const columns = { name: 58, value: 11, aim: 11, baseline: 11, ratio: 6, baselineName: 46 };

export function reportHeader(): void {
  print(['', 'measured', 'aim', 'baseline', 'ratio', 'the baseline is']);
  print(Object.values(columns).map((width) => '-'.repeat(width)));
}

/** Prints one row of the table in README.md. */
export function report({ name, value, unit, baseline, aim }: Figure): void {
  const isMore = unit === '/s';
  const isMissed = aim !== undefined && (isMore ? value < aim : value > aim);
  print([
    name,
    `${isMissed ? '! ' : ''}${round(value)} ${unit}`,
    aim === undefined ? '' : `${isMore ? '≥' : '≤'} ${round(aim)} ${unit}`,
    baseline ? `${round(baseline.value)} ${unit}` : '',
    baseline ? round(value / baseline.value) : '',
    baseline?.name ?? '',
  ]);
}

export function quantile(values: readonly number[], part: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * part))] ?? NaN;
}

export function median(values: readonly number[]): number {
  return quantile(values, 0.5);
}

/** Returns the median duration of several runs, in milliseconds. */
export function medianTime(runs: number, work: (run: number) => unknown): number {
  return median(Array.from({ length: runs }, (_, run) => time(() => work(run))));
}

export function time(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

function print(cells: string[]): void {
  const isText = (index: number): boolean => index === 0 || index === cells.length - 1;
  const padded = Object.values(columns).map((width, index) => {
    const cell = cells[index] ?? '';
    return isText(index) ? cell.padEnd(width) : cell.padStart(width);
  });
  console.log(`| ${padded.join(' | ')} |`);
}

function round(amount: number): string {
  if (amount >= 1000) return Math.round(amount).toLocaleString('en');
  return String(Number(amount.toPrecision(amount >= 100 ? 3 : 2)));
}
