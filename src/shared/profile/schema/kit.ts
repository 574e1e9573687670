import * as z from 'zod';

type Shape = Record<string, z.ZodType>;
type AllOptional<Fields extends Shape> = { [Key in keyof Fields]: z.ZodOptional<Fields[Key]> };

export type SchemaKit = ReturnType<typeof schemaKit>;

/**
 * The parts that the schemas of the runtime section are made of. One set refuses keys it does not know,
 * for what ships with the application; the other drops them, for what a newer server may send.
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
    /** Not blank; blanks around it do not count. */
    name,
    flag,
    /** What a screen shows: entry to whether it is visible and enabled. Entry ids are open. */
    visibility: z.record(text, z.object({ visible: flag.optional(), enabled: flag.optional() })),
    texts,
    sources: texts,
    /** Another target, or false for an entry that goes away. */
    links: z.record(text, z.union([text, z.literal(false)])),
    strings: z.array(text),
    ids: z.array(text.min(1)),
    object,
    /** A record whose fields may all be missing. */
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
    /** Decided by the package alone: what a server sends here is ignored. */
    packagedOnly: <Schema extends z.ZodType>(schema: Schema) =>
      strict ? schema : (z.unknown().transform(() => undefined) as unknown as Schema),
    /** Decided by the static section: a value here makes the whole document invalid. */
    never: z.never(),
  };
}
