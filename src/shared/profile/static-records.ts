import * as z from 'zod';
import { isExactHttpsOrigin, isPlainAddress } from './urls.ts';

// Code that downloads or trusts what one of these records names validates the record first.

export type HostRuntimeReleases = z.output<typeof hostRuntimeReleasesSchema>;
export type NpmToolRelease = z.output<typeof npmToolReleaseSchema>;
export type KpwRelease = z.output<typeof kpwReleaseSchema>;
export type OpenPlatformMarketEndpoint = z.output<typeof openPlatformMarketEndpointSchema>;
export type BrowserSessionBinding = z.output<typeof browserSessionBindingsSchema>[number];

const origin = () => z.string().refine(isExactHttpsOrigin, '网关环境必须使用精确 HTTPS origin');

const artifact = () =>
  z.strictObject({
    version: z.string().regex(/^\d+\.\d+\.\d+$/),
    url: z
      .string()
      .refine(
        (url) => isPlainAddress(url, { path: true, query: true, fragment: true }),
        '宿主运行时下载地址必须使用 HTTPS',
      ),
    format: z.enum(['tar.gz', 'zip']),
    /** The top directory inside the archive. */
    archiveRoot: z.string().regex(/^[a-zA-Z0-9][a-zA-Z0-9._-]*$/),
    /** The installer refuses an archive with another digest. */
    sha256: z.string().regex(/^[0-9a-f]{64}$/),
  });

/** Validates the Python and Node releases for platforms that do not bring their own. */
export const hostRuntimeReleasesSchema = z.lazy(() => {
  const runtimes = { python: artifact(), node: artifact() };
  const perArchitecture = z.strictObject(runtimes);
  return z.strictObject({
    ...runtimes,
    darwin: z.strictObject({ arm64: perArchitecture, x64: perArchitecture }).optional(),
  });
});

export const npmToolReleaseSchema = z.lazy(() =>
  artifact().extend({
    format: z.literal('tar.gz'),
    registry: z
      .string()
      .refine(
        (url) => isPlainAddress(url, { path: true }),
        'npm Registry 必须使用不含凭据的 HTTPS 地址',
      ),
  }),
);

/** Returns where the product's npm packages come from, or undefined if the build leaves that to the user. */
export function readPackageRegistry(release: unknown): string | undefined {
  return npmToolReleaseSchema.safeParse(release).data?.registry;
}

/** Validates the release of the workspace's command-line tool that this build installs. */
export const kpwReleaseSchema = z.lazy(() => {
  const file = z.object({
    /** The path below the release's directory. */
    file: z.string().regex(/^[\w-][\w.-]*(\/[\w-][\w.-]*)*$/),
    sha256: z.string().regex(/^[0-9a-f]{64}$/),
  });
  return z.object({
    /** The release's directory in the packaged resources and on the download server. */
    releasesPath: z.string(),
    manifest: z.object({
      schemaVersion: z.literal(1),
      version: z.string().regex(/^\d+(\.\d+)+$/),
      /** The programs by system and processor, such as "linux_amd64". */
      artifacts: z.record(z.string(), file),
      skills: file,
    }),
  });
});

/** Validates the gateways that a connector may use, each paired with its authorisation server. */
export const gatewayEnvironmentManifestSchema = z.lazy(() => {
  const tokenOverride = z.strictObject({
    envVar: z.string().regex(/^[A-Z][A-Z0-9_]*$/),
    identityEndpoint: z.string(),
  });
  const environment = z
    .strictObject({
      id: z.string().regex(/^[a-z][a-z0-9_-]*$/),
      mcpOrigin: origin(),
      oauthOrigin: origin(),
      tokenOverride: tokenOverride.optional(),
    })
    .refine(
      (entry) =>
        !entry.tokenOverride ||
        entry.tokenOverride.identityEndpoint === `${entry.oauthOrigin}/user/info`,
      '联调身份接口必须属于同一环境的固定公开路径',
    );
  return z.array(environment).superRefine((environments, context) => {
    for (const [index, { id, mcpOrigin }] of environments.entries()) {
      const isRepeated = environments
        .slice(0, index)
        .some((earlier) => earlier.id === id || earlier.mcpOrigin === mcpOrigin);
      if (isRepeated) {
        const message = '网关环境 ID 与 MCP origin 必须唯一';
        context.addIssue({ code: 'custom', path: [index], message });
      }
    }
  });
});

export const openPlatformMarketEndpointSchema = z.lazy(() =>
  z.strictObject({ origin: origin(), authOrigin: origin(), sessionOrigin: origin() }),
);

export const browserSessionBindingsSchema = z.lazy(() => {
  const domain = /^(?:[a-z0-9](?:[a-z0-9-]*[a-z0-9])?\.)+[a-z]{2,}$/;
  const binding = z
    .strictObject({
      authOrigin: origin(),
      webOrigin: origin(),
      /** Extends the sign-in to this domain and all its subdomains. */
      cookieDomain: z.string().regex(domain).optional(),
    })
    .refine(
      ({ webOrigin, cookieDomain }) => !cookieDomain || isInDomain(webOrigin, cookieDomain),
      'Cookie 父域必须包含配对的 Web 站点',
    );
  return z
    .array(binding)
    .refine(
      (bindings) => new Set(bindings.map(({ authOrigin }) => authOrigin)).size === bindings.length,
      '浏览器认证来源必须唯一',
    );
});

/** A refinement also runs when a field has failed its own check, so the address may be malformed. */
function isInDomain(address: string, domain: string): boolean {
  return URL.canParse(address) && `.${new URL(address).hostname}`.endsWith(`.${domain}`);
}
