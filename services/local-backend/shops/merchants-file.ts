import path from 'node:path';
import * as z from 'zod';
import { otherPlatform } from '#shared/shops/records.ts';
import { parseJson } from '#shared/json.ts';
import { readFileIfExists } from '../core/private-file.ts';

const id = z.string().min(1);

const merchantsSchema = z.strictObject({
  platforms: z.array(
    z.strictObject({
      id: id.refine((value) => value !== otherPlatform, 'This id stands for all other platforms'),
      name: id,
      /** The shops on the platform. `owner` is the id of the user whose shop it is. */
      shops: z.array(z.strictObject({ id, name: id, owner: id })).default([]),
    }),
  ),
  /** What a merchant gets for a verified shop, in words. */
  reward: id.optional(),
});

export type Merchants = z.infer<typeof merchantsSchema>;

/** Returns what `merchants.json` configures, or undefined without that file. */
export function readMerchants(folder: string): Merchants | undefined {
  const file = path.join(folder, 'merchants.json');
  const text = readFileIfExists(file);
  if (text === undefined) return undefined;
  const { data, error } = merchantsSchema.safeParse(parseJson(text));
  if (error) throw new Error(`${file} is damaged; repair or delete it.\n${z.prettifyError(error)}`);
  return data;
}
