import path from 'node:path';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import {
  effectiveWorkbenchesPath,
  type MarketWorkbench,
  type WorkbenchPageAnswer,
} from '#shared/workbenches/market.ts';
import { type Call, json, type Reply, type Route, zipArchive } from '../core/call.ts';
import { type PackageFiles, readText } from '../extension-market/package-files.ts';
import {
  findShippedPackages,
  type MarketPackage,
  PackageStore,
} from '../extension-market/package-store.ts';
import type { Accounts } from '../sign-in/accounts.ts';

interface Options {
  accounts: Pick<Accounts, 'route'>;
  folder: string;
}

const packagesPath = '/workbenches';
const maxIconBytes = 64 * 1024;
const maxPageSize = 100;

const manifestSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1),
  version: z.string().min(1),
  description: z.string().optional(),
  nameZh: z.string().optional(),
  descriptionZh: z.string().optional(),
  author: z.string().optional(),
  authorZh: z.string().optional(),
  icon: z.string().endsWith('.svg').optional().catch(undefined),
  /** The https origins that the package may show signed in. */
  allowedOrigins: z.array(z.string()).default([]),
});

const positive = z.coerce.number().int().positive();

/** The market of workbench packages: those in `resources/workbenches` and in the folder `workbenches` of the state folder. */
export class WorkbenchMarket {
  readonly #accounts: Options['accounts'];
  readonly #packages: PackageStore;

  constructor({ accounts, folder }: Options) {
    this.#accounts = accounts;
    // Both folders hold their packages in "workbenches".
    this.#packages = new PackageStore([folder, path.dirname(findShippedPackages('workbenches'))]);
  }

  get routes(): Route[] {
    return [
      this.#accounts.route('GET', effectiveWorkbenchesPath, (_access, call) => this.#list(call)),
      {
        method: 'GET',
        path: `${packagesPath}/:file`,
        origins: [featureOrigins.appUpdates],
        handle: ({ params }) => this.#serve(params.file),
      },
    ];
  }

  #list({ url }: Call): Reply {
    const read = (name: string, byDefault: number): number =>
      positive.safeParse(url.searchParams.get(`pagination.${name}`)).data ?? byDefault;
    const current = read('current_page', 1);
    const size = Math.min(read('page_size', 50), maxPageSize);
    const offers = this.#packages.list('workbenches').flatMap(toOffer);
    const answer: WorkbenchPageAnswer = {
      enabled: true,
      workbenches: offers.slice((current - 1) * size, current * size),
      page: {
        current_page: current,
        page_size: size,
        total_size: offers.length,
        last_page: Math.max(1, Math.ceil(offers.length / size)),
      },
    };
    return json(answer);
  }

  /** The address names the digest, so an archive that has changed is never served under an old address. */
  #serve(file: string | undefined): Reply {
    const found = this.#packages.list('workbenches').find((one) => file === `${one.sha256}.zip`);
    return found ? zipArchive(found.zip) : json({ code: 'not_found' }, 404);
  }
}

function toOffer({ files, zip, sha256 }: MarketPackage): MarketWorkbench[] {
  const manifest = manifestSchema.safeParse(parseJson(readText(files, 'manifest.json') ?? '')).data;
  if (!manifest) return [];
  const { icon, ...shown } = manifest;
  const iconUrl = icon === undefined ? undefined : toIconUrl(files, icon);
  return [
    {
      ...shown,
      ...(iconUrl !== undefined && { iconUrl }),
      isOfficial: shown.id.startsWith('com.nuvikwork.'),
      fileSize: zip.length,
      sha256,
      downloadUrl: `${featureOrigins.appUpdates}${packagesPath}/${sha256}.zip`,
    },
  ];
}

function toIconUrl(files: PackageFiles, name: string): string | undefined {
  const icon = files.get(name);
  if (!icon || icon.length > maxIconBytes) return undefined;
  return `data:image/svg+xml;base64,${Buffer.from(icon).toString('base64')}`;
}
