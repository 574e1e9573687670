import { isRecord } from '#shared/json.ts';
import type { Annotation } from './records.ts';

/** An entry in a list of annotations that is grouped by source. */
export interface AnnotationSummaryItem {
  /** Equal for annotations of the same source. */
  sourceKey?: string;
  sourceName: string;
  quote?: string;
  comment?: string;
  locationType?: string;
}

type Facts = Record<string, unknown>;

export function annotationSummaryItem(
  annotation: Pick<Annotation, 'source' | 'target' | 'capture' | 'comment'> & {
    sourceValue?: unknown;
  },
): AnnotationSummaryItem {
  const { target, capture, comment } = annotation;
  const source: Facts = annotation.source;
  const sourceValue = asRecord(annotation.sourceValue ?? source.value);
  const desktop = [asRecord(target?.value), sourceValue]
    .map(({ desktopAnnotation }) => asRecord(desktopAnnotation))
    .find(({ version }) => version === 1);
  const candidates = [
    asRecord(capture?.source),
    asRecord(desktop?.source),
    asRecord(sourceValue.businessSource),
  ];

  const named = candidates.map(({ name }) => name);
  const names = [
    ...named,
    source.title,
    source.name,
    capture?.source.description,
    source.description,
  ];
  const keyed = candidates.find(({ id, ref }) => isText(id) || isText(ref));
  const id = firstText([keyed?.id, keyed?.ref, source.ref]);
  const type = firstText([keyed?.type, candidates[0]?.type, source.type]);
  const quote = firstText([capture?.quote, desktop?.quote, target?.description]);
  const locationType = firstText([
    capture?.target?.type,
    asRecord(desktop?.location).type,
    target?.type,
  ]);
  return {
    ...(id !== undefined && { sourceKey: JSON.stringify([type ?? null, id]) }),
    sourceName: firstText(names) ?? '未命名来源',
    ...(quote !== undefined && { quote }),
    ...(comment !== undefined && { comment }),
    ...(locationType !== undefined && { locationType }),
  };
}

function firstText(values: readonly unknown[]): string | undefined {
  return values.find(isText);
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function asRecord(value: unknown): Facts {
  return isRecord(value) ? value : {};
}
