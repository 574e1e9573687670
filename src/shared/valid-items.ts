import * as z from 'zod/mini';

/** Creates the schema of a list that leaves out invalid items, so that one that a server gets wrong does not hide the others. */
export function validItems<Item extends z.core.$ZodType>(item: Item) {
  return z.pipe(
    z.array(z.unknown()),
    z.transform((values: unknown[]): z.output<Item>[] =>
      values.flatMap((value) => {
        const { success, data } = z.safeParse(item, value);
        return success ? [data] : [];
      }),
    ),
  );
}
