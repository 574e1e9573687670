import { copyFile, mkdtemp } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { EnvironmentPackage } from '#shared/agent-services.ts';
import { errorMessage } from '#shared/errors.ts';
import { type BuiltinTool, defineBuiltinTool } from '../registry/builtin-tool-registry.ts';
import { everybody } from '../registry/tool-declaration.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { errorResult, textResult } from '../registry/tool-results.ts';
import {
  buildEnvironmentPackageQuery,
  normalizeChecksumConstraint,
  normalizeDependency,
  normalizeFileNameConstraint,
  normalizeTarget,
  normalizeVersionConstraint,
  TARGET_VALUES,
} from './constraints.ts';
import type { PackageCache } from './package-cache.ts';

interface Deps {
  isEnabled: () => Promise<boolean>;
  findPackage: (query: string, signal: AbortSignal) => Promise<EnvironmentPackage | null>;
  cache: PackageCache;
  machine: { platform: string; arch: string };
}

const inputSchema = z.object({
  dependency: z.string().describe('Such as "node" or "python"'),
  target: z.enum(TARGET_VALUES).optional(),
  version: z.string().optional().describe('An exact version'),
  file_name: z.string().optional(),
  checksum_sha256: z.string().optional(),
});

export function createEnvironmentPackageTool(deps: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: 'nuvikwork_environment_package',
    title: 'getPackage',
    icon: 'package',
    subject: ({ dependency }) => dependency,
    audience: everybody,
    needsApproval: true,
    description:
      "Gets a prebuilt interpreter, library or tool for this computer, and puts its verified archive into the task's folder.",
    input: inputSchema,
    isVisible: deps.isEnabled,
    run: (input, call) =>
      fetchPackage(input, call, deps).then(
        (found) => textResult(JSON.stringify(found)),
        (error: unknown) => errorResult(errorMessage(error)),
      ),
  });
}

async function fetchPackage(
  input: z.infer<typeof inputSchema>,
  { cwd, signal, visibility }: HostToolCall,
  { findPackage, cache, machine }: Deps,
): Promise<object> {
  const dependency = valueOf(normalizeDependency(input.dependency));
  const isVmMode = visibility.executionEnv === 'vm';
  const isForVm = valueOf(normalizeTarget(input.target, { isVmMode })) === 'sandbox' && isVmMode;
  const query = buildEnvironmentPackageQuery({
    dependency,
    platform: isForVm ? 'linux' : machine.platform,
    arch: machine.arch,
    version: valueOf(normalizeVersionConstraint(input.version)),
    file_name: valueOf(normalizeFileNameConstraint(input.file_name)),
    checksum_sha256: valueOf(normalizeChecksumConstraint(input.checksum_sha256)),
  });
  const { identityKey } = requireChatIdentityScope();
  const cached = cache.readQueryCache(query, identityKey)?.pkg;
  const pkg = cached ?? (await findPackage(query, signal));
  if (!pkg) return { found: false };
  if (!cached) cache.writeQueryCache(query, identityKey, pkg);
  const verified = await cache.obtain(pkg, signal);
  // Sandboxed commands cannot read the cache, and must not be able to change it.
  const file = path.join(await mkdtemp(path.join(cwd, `${dependency}-`)), pkg.fileName);
  await copyFile(verified, file);
  return { found: true, path: file, version: pkg.version, sha256: pkg.sha256 };
}

function valueOf<Value>(
  result: { ok: true; value: Value } | { ok: false; message: string },
): Value {
  if (!result.ok) throw new Error(result.message);
  return result.value;
}
