import * as z from 'zod';

type Shape = Record<string, z.ZodType>;
type AllOptional<Fields extends Shape> = { [Key in keyof Fields]: z.ZodOptional<Fields[Key]> };

export type SchemaKit = ReturnType<typeof schemaKit>;

/**
 * Returns the building blocks of the runtime schemas. The strict set rejects unknown keys, for packaged data.
 * The lenient set drops them, because a newer server may send more.
 */
export function schemaKit(strict: boolean) {
  const text = z.string();
  const name = text.trim().min(1);
  const flag = z.boolean();
  const texts = z.record(text, text);

  const object = <Fields extends Shape>(fields: Fields) =>
    (strict ? z.strictObject(fields) : z.object(fields)) as z.ZodObject<Fields>;

  const options = <Fields extends Shape>(fields: Fields) =>
    object(
      Object.fromEntries(
        Object.entries(fields).map(([key, field]) => [key, field.optional()]),
      ) as AllOptional<Fields>,
    );

  const integer = (minimum: number, maximum = Number.MAX_SAFE_INTEGER) =>
    z.int().check(z.gte(minimum), z.lte(maximum));

  const sized = (minimum: number, maximum: number) =>
    text.check(z.minLength(minimum), z.maxLength(maximum));

  return {
    strict,
    text,
    /** A trimmed text that is not empty. */
    name,
    flag,
    /** Maps any entry id to whether the entry is visible and enabled. */
    visibility: z.record(text, z.object({ visible: flag.optional(), enabled: flag.optional() })),
    texts,
    sources: texts,
    /** Maps a link key to a URL, or to false to hide the entry. */
    links: z.record(text, z.union([text, z.literal(false)])),
    strings: z.array(text),
    ids: z.array(text.min(1)),
    object,
    /** Builds a record whose fields are all optional. */
    options,
    integer,
    integers: <Key extends string>(bounds: Record<Key, readonly [number, number]>) =>
      options(
        Object.fromEntries(
          Object.entries<readonly [number, number]>(bounds).map(([key, [minimum, maximum]]) => [
            key,
            integer(minimum, maximum),
          ]),
        ) as Record<Key, z.ZodInt>,
      ),
    sized,
    /** Marks a field that only the package may set. A value in a remote override is ignored. */
    packagedOnly: <Schema extends z.ZodType>(schema: Schema) =>
      strict ? schema : (z.unknown().transform(() => undefined) as unknown as Schema),
    /** Marks a field of the static section. A value here makes the whole document invalid. */
    never: z.never(),
  };
}
