import {
  type ExecutionFilesystemPolicy,
  listPathRules,
  type SandboxPolicy,
} from '../../shell/sandbox-policy.ts';
import { isSamePath, isWithin, listDirectory, uniquePaths } from './files.ts';
import {
  collectVzxAncestorMetadataPaths,
  type PathCapability,
  resolveVzxPathCapabilities,
} from './path-rules.ts';

/** Where a read-only and a writable path nest, the innermost one decides. A denied path overrides both. */
export interface ExecutionPolicy extends ExecutionFilesystemPolicy {
  ancestorMetadataPaths: string[];
  /** Files that the restricted user creates here are given back to the real user. */
  ownerRestorePaths: string[];
  allowOutboundNetwork: boolean;
  allowLocalNetwork: boolean;
  allowedHosts: string[];
  blockedHosts: string[];
}

/** Translates one command's policy into the terms of the Windows runner. */
export function toExecutionPolicy(
  policy: SandboxPolicy,
  extra: { capabilities: PathCapability[]; credentialPaths: string[]; isNetworkManaged: boolean },
): ExecutionPolicy {
  const granted = listPathRules(policy).flatMap(({ path, access }) =>
    access === 'readonly' || access === 'readwrite' ? { path, access, source: 'policy' } : [],
  );
  const capabilities = resolveVzxPathCapabilities(
    [...granted, ...extra.capabilities],
    policy.deniedPaths,
  );
  const open = capabilities.map(({ path }) => path);
  const having = (access: string): string[] =>
    capabilities.filter((entry) => entry.access === access).map(({ path }) => path);
  const hidden = [...policy.sensitivePaths, ...extra.credentialPaths].flatMap((root) =>
    listClosedParts(root, open),
  );
  const deniedPaths = uniquePaths([...policy.deniedPaths, ...hidden]);
  return {
    strictReadControl: policy.strictReadControl,
    readwritePaths: having('readwrite'),
    readonlyPaths: having('readonly'),
    ancestorMetadataPaths: collectVzxAncestorMetadataPaths(open, deniedPaths, policy.homeDirectory),
    ownerRestorePaths: having('readwrite'),
    deniedPaths,
    allowOutboundNetwork: !extra.isNetworkManaged,
    allowLocalNetwork: false,
    allowedHosts: [],
    blockedHosts: [],
  };
}

/** A denial has no exceptions, so a folder that contains an open path is replaced by its other entries. */
function listClosedParts(root: string, open: readonly string[]): string[] {
  const inside = open.filter((entry) => isWithin([root], entry));
  if (inside.length === 0) return [root];
  if (inside.some((entry) => isSamePath(entry, root))) return [];
  return listDirectory(root).flatMap((entry) => listClosedParts(entry, inside));
}
