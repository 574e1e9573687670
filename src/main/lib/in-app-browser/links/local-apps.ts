import { readFileSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { StandardAppMatcher } from '#shared/standard-web/app-matcher.ts';
import type {
  StandardWebManifest,
  StandardWebRegistration,
} from '#shared/standard-web/manifest.ts';
import { admitStandardWebUi } from '#shared/standard-web/ui-configuration.ts';

const configurationArgument = '--standard-web-app-config=';
const acceptanceArgument = '--standard-web-acceptance';
const maxConfigurationBytes = 65_536;

const manifestSchema = z.object({
  appId: z.string().min(1),
  allowedOrigins: z.array(z.string()),
  urlPatterns: z.array(z.string()),
  open: z.object({ type: z.enum(['external', 'guest']) }).default({ type: 'guest' }),
  resourceNavigation: z.object({ currentResourceGuard: z.string().optional() }).optional(),
  ui: z.unknown().optional(),
});
const configurationSchema = z.object({ apps: z.array(manifestSchema) });

/** The sample page that developers of business pages start from. */
export const demoManifests: readonly StandardWebManifest[] = [
  {
    appId: 'standard-web-demo',
    allowedOrigins: ['http://localhost:4173'],
    urlPatterns: ['http://localhost:4173/**'],
    open: { type: 'guest' },
  },
];

export interface StandardWebLocalApps {
  acceptance: StandardWebRegistration[];
  registrations: StandardWebRegistration[];
  manifests: StandardWebManifest[];
  origins: string[];
}

/** Reads the apps that a developer names on the command line. Throws if any of them is invalid. */
export function readStandardWebLocalApps(
  argv: readonly string[],
  readFile: (file: string) => Uint8Array = readFileSync,
): StandardWebLocalApps {
  const acceptance = standardWebAcceptance(argv);
  const registrations = [...acceptance, ...readConfiguration(argv, readFile)];
  const manifests = registrations.map(({ manifest }) => manifest);
  const origins = localOriginsOf(manifests);
  new StandardAppMatcher(manifests, idsOf(manifests), origins);
  return { acceptance, registrations, manifests, origins };
}

function readConfiguration(
  argv: readonly string[],
  readFile: (file: string) => Uint8Array,
): StandardWebRegistration[] {
  const files = argv
    .filter((argument) => argument.startsWith(configurationArgument))
    .map((argument) => argument.slice(configurationArgument.length));
  const [file] = files;
  if (file === undefined) return [];
  if (files.length > 1) throw new Error('Select exactly one local H5 configuration');
  if (!path.isAbsolute(file)) {
    throw new Error('Local H5 configuration requires an absolute file path');
  }
  const content = readFile(file);
  if (content.byteLength > maxConfigurationBytes) {
    throw new Error('Local H5 configuration exceeds 64 KiB');
  }
  return parseStandardWebLocalApps(new TextDecoder().decode(content));
}

/** Parses `{"apps": [manifest, …]}`. */
export function parseStandardWebLocalApps(text: string): StandardWebRegistration[] {
  const { apps } = configurationSchema.parse(parseJson(text));
  return apps.map(({ ui, ...manifest }) => ({
    manifest: { ...manifest, ui: admitStandardWebUi(ui) },
  }));
}

/** Returns the sample app if the command line asks for it. */
function standardWebAcceptance(argv: readonly string[]): StandardWebRegistration[] {
  return argv.includes(acceptanceArgument) ? demoManifests.map((manifest) => ({ manifest })) : [];
}

/** Returns the manifests' plain HTTP origins on this machine. No other origin may do without HTTPS. */
export function localOriginsOf(manifests: readonly StandardWebManifest[]): string[] {
  const origins = manifests.flatMap(({ allowedOrigins }) => allowedOrigins);
  return [...new Set(origins)].filter((origin) =>
    /^http:\/\/(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?$/.test(origin),
  );
}

export function idsOf(manifests: readonly StandardWebManifest[]): string[] {
  return manifests.map(({ appId }) => appId);
}
