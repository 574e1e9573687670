import { isRecord, type JsonValue } from '#shared/json.ts';
import { AnnotationInputError } from './error.ts';
import { type Annotation, captureSchema } from './records.ts';

export type TextMap = (text: string) => string;
type Capture = NonNullable<Annotation['capture']>;

/** Maps every string in a JSON value, including its keys. */
export function mapJsonText(value: JsonValue, map: TextMap): JsonValue {
  if (typeof value === 'string') return map(value);
  if (Array.isArray(value)) return value.map((item) => mapJsonText(item, map));
  if (!isRecord(value)) return value;
  const entries = Object.entries(value).map(([key, item]) => [map(key), mapJsonText(item, map)]);
  const mapped = Object.fromEntries(entries) as Record<string, JsonValue>;
  // If two keys became equal, one of their values would be lost.
  if (Object.keys(mapped).length < entries.length) {
    throw new AnnotationInputError('invalid_annotation_json', 'parts');
  }
  return mapped;
}

/** Maps a capture's texts but keeps its field names, which belong to the schema. */
export function mapCapture(capture: Capture, map: TextMap): Capture {
  const { version, source, quote, section, target } = capture;
  const { value, ...names } = source;
  return {
    version,
    source: {
      ...mapFields(names, map),
      ...(value !== undefined && { value: mapJsonText(value, map) }),
    },
    quote: map(quote),
    ...(section && { section: mapFields(section, map) }),
    ...(target && { target: mapJsonText(target, map) as Record<string, JsonValue> }),
  };
}

/** Maps the texts of an approved annotation, preserving the structure of its capture. */
export function mapAnnotationText(annotation: JsonValue, map: TextMap): JsonValue {
  if (!isRecord(annotation)) return mapJsonText(annotation, map);
  const { capture, ...rest } = annotation;
  const { data } = captureSchema.safeParse(capture);
  if (!data) return mapJsonText(annotation, map);
  return { ...(mapJsonText(rest, map) as object), capture: mapCapture(data, map) as JsonValue };
}

function mapFields<Fields extends Record<string, string | undefined>>(
  fields: Fields,
  map: TextMap,
): Fields {
  const entries = Object.entries(fields).map(([key, text]) => [key, text && map(text)]);
  return Object.fromEntries(entries) as Fields;
}
