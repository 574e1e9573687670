import { t } from '../locale/t.ts';
import type { AnnotationTarget } from './reference.ts';

/** Returns where a mark lies, such as "Page 3", if its quote does not say it all. */
export function describePlace(target: AnnotationTarget): string | undefined {
  if (target.kind === 'point') return t('annotation.point');
  if (target.kind === 'cells') return `${target.sheet} ${target.range}`;
  if (target.page) return t('annotation.page', { number: target.page });
  if (target.slide) return t('annotation.slide', { number: target.slide });
  return target.line ? t('annotation.line', { number: target.line }) : undefined;
}

export function quoteOf(target: AnnotationTarget): string | undefined {
  return target.kind === 'point' ? undefined : target.quote;
}
