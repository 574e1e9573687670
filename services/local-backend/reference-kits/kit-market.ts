import { existsSync, lstatSync, readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { parseShortYaml } from '#platform/system/short-yaml.ts';
import {
  ecommerceApiPath,
  type MarketCategory,
  type MarketKit,
  type MarketKitDetail,
  referenceKitMarketPath,
} from '#shared/reference-kits/market.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import { type Call, json, type Reply, type Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';

interface Options {
  accounts: Pick<Accounts, 'route'>;
  /** The state folder. */
  folder: string;
}

const documentName = 'REFERENCE_KIT.md';
const filesPath = '/reference-kits/files';
const maxPageSize = 100;

/** A kit has the form in which the application keeps the user's own, so its folder can be copied here. */
const documentSchema = z.looseObject({
  name: z.string().min(1),
  name_display: z.string().optional(),
  name_en: z.string().optional(),
  name_cn: z.string().optional(),
  version: z.string().default('1.0.0'),
  description: z.string().default(''),
  author: z.string().optional(),
  recommended_prompt: z.string().optional(),
  ext: z
    .looseObject({
      covers: z.array(z.looseObject({ path: z.string().nullish() })).default([]),
      input_suggestions: z
        .array(z.looseObject({ name: z.string(), description: z.string() }))
        .default([]),
      categories: z.array(z.string()).default([]),
    })
    .prefault({}),
});

interface OfferedKit extends z.infer<typeof documentSchema> {
  id: string;
  directory: string;
  markdown: string;
  changedAt: string;
}

const typesByExtension: Readonly<Record<string, string | undefined>> = {
  png: '1',
  jpg: '1',
  jpeg: '1',
  gif: '1',
  webp: '1',
  mp4: '2',
  webm: '2',
  mp3: '3',
  wav: '3',
  pdf: '5',
  docx: '5',
  xlsx: '5',
  pptx: '5',
};

/** Offers the reference kits in the folder `reference-kits` of the state folder. */
export class ReferenceKitMarket {
  readonly #accounts: Options['accounts'];
  readonly #folder: string;

  constructor({ accounts, folder }: Options) {
    this.#accounts = accounts;
    this.#folder = path.join(folder, 'reference-kits');
  }

  get routes(): Route[] {
    const base = ecommerceApiPath + referenceKitMarketPath;
    return [
      this.#accounts.route('GET', base, (_access, call) => this.#list(call)),
      this.#accounts.route('GET', `${base}/categories`, (_access, { url }) => {
        const codes = new Set(this.#readKits().flatMap(({ ext }) => ext.categories));
        const categories = [...codes].map((code): MarketCategory => ({ code, name: code }));
        return toPage(categories, url.searchParams);
      }),
      this.#accounts.route('GET', `${base}/:id`, (_access, { params }) => {
        const kit = this.#readKits().find(({ id }) => id === params.id);
        return kit ? succeed(describe(kit)) : json({ code: 'not_found', msg: 'No such kit' });
      }),
      {
        method: 'GET',
        path: `${filesPath}/:id/:file`,
        origins: [featureOrigins.contentNetwork],
        handle: ({ params }) => this.#serve(params.id, params.file),
      },
    ];
  }

  #list({ url: { searchParams } }: Call): Reply {
    const category = searchParams.get('category_code');
    const query = searchParams.get('query')?.toLowerCase() ?? '';
    const kits = this.#readKits().filter(
      (kit) =>
        (!category || kit.ext.categories.includes(category)) &&
        [kit.name, kit.name_display, kit.name_en, kit.name_cn, kit.description].some((text) =>
          text?.toLowerCase().includes(query),
        ),
    );
    return toPage(kits.map(summarize), searchParams);
  }

  /** The folder is read for each request, so that changes are offered at once. */
  #readKits(): OfferedKit[] {
    if (!existsSync(this.#folder)) return [];
    return readdirSync(this.#folder)
      .filter((id) => !id.startsWith('.'))
      .toSorted()
      .flatMap((id) => readKit(id, path.join(this.#folder, id)) ?? []);
  }

  #serve(id = '', file = ''): Reply {
    const kit = this.#readKits().find((each) => each.id === id);
    if (!kit || !listFiles(kit.directory).includes(file)) return { status: 404 };
    return {
      headers: { 'content-type': 'application/octet-stream' },
      body: readFileSync(path.join(kit.directory, file)),
    };
  }
}

/** Returns undefined for a folder without a readable kit. */
function readKit(id: string, directory: string): OfferedKit | undefined {
  const file = path.join(directory, documentName);
  if (!existsSync(file)) return undefined;
  const [, header = '', markdown = ''] =
    /^---\r?\n([^]*?\n)---(?:\r?\n|$)([^]*)$/.exec(readFileSync(file, 'utf8')) ?? [];
  const document = documentSchema.safeParse(parseHeader(header));
  if (!document.success) {
    console.warn(`The reference kit ${file} is not offered:\n${z.prettifyError(document.error)}`);
    return undefined;
  }
  return { ...document.data, id, directory, markdown, changedAt: statSync(file).mtime.toJSON() };
}

function parseHeader(header: string): unknown {
  try {
    return parseShortYaml(header);
  } catch {
    return undefined;
  }
}

/** Lists the files of a kit by their relative path. Links are left out. */
function listFiles(directory: string, folder = 'assets'): string[] {
  const absolute = path.join(directory, folder);
  if (!existsSync(absolute) || !lstatSync(absolute).isDirectory()) return [];
  return readdirSync(absolute, { withFileTypes: true }).flatMap((entry) => {
    const file = `${folder}/${entry.name}`;
    if (entry.isDirectory()) return listFiles(directory, file);
    return entry.isFile() ? [file] : [];
  });
}

function addressOf(id: string, file: string): string {
  const segments = [id, file].map(encodeURIComponent).join('/');
  return `${featureOrigins.contentNetwork}${filesPath}/${segments}`;
}

function summarize(kit: OfferedKit): MarketKit {
  const { id, name, name_display, name_en, name_cn, description, ext } = kit;
  const covers = ext.covers.flatMap(({ path: file }) => (file ? [addressOf(id, file)] : []));
  return { id, name: name_display ?? name, name_en, name_cn, description, covers };
}

function describe(kit: OfferedKit): MarketKitDetail {
  const { id, directory, markdown, changedAt } = kit;
  // The small pictures of the covers are made again where the kit is used.
  const files = listFiles(directory).filter((file) => !file.startsWith('assets/covers/'));
  const embedded = files.reduce(
    (text, file) => text.replaceAll(file, addressOf(id, file)),
    markdown,
  );
  return {
    ...summarize(kit),
    version: kit.version,
    created_at: changedAt,
    updated_at: changedAt,
    author_name: kit.author,
    markdown: embedded,
    resources: files.map((file) => ({
      url: addressOf(id, file),
      file_name: path.posix.basename(file),
      file_type: typesByExtension[path.posix.extname(file).slice(1).toLowerCase()] ?? '6',
      file_size: statSync(path.join(directory, file)).size,
    })),
    recommended_prompt: kit.recommended_prompt,
    input_suggestions: kit.ext.input_suggestions,
  };
}

function toPage(items: readonly unknown[], query: URLSearchParams): Reply {
  const read = (name: string, fallback: number): number =>
    Math.max(1, Math.trunc(Number(query.get(name))) || fallback);
  const page = read('page', 1);
  const pageSize = Math.min(read('page_size', 20), maxPageSize);
  const start = (page - 1) * pageSize;
  return succeed({
    items: items.slice(start, start + pageSize),
    page,
    page_size: pageSize,
    total: items.length,
  });
}

function succeed(data: unknown): Reply {
  return json({ code: 'ok', data });
}
