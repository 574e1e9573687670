import path from 'node:path';
import { stateDirectoryPrefix } from '../../shell/state-capture.ts';
import { listAncestors } from '../file-checks.ts';
import type { WritableRoot } from './seatbelt-paths.ts';
import {
  VZX_SEATBELT_BASE_POLICY,
  VZX_SEATBELT_NETWORK_POLICY,
  VZX_SEATBELT_OPTIONAL_RULES,
} from './seatbelt-rules.ts';

export interface WriteRoot extends WritableRoot {
  /** These entries directly inside the root stay unwritable. */
  protectedMetadataNames: string[];
}

export interface DeniedRoot {
  path: string;
  /** If set, only changes are denied. */
  isReadable?: boolean;
  /** Other rules decide about these paths below the root. */
  exceptions: string[];
}

export interface SeatbeltPolicy {
  strictReadControl?: boolean;
  readRoots: string[];
  readableLinkPaths?: string[];
  writeRoots: WriteRoot[];
  protectedDirectoryAnchors: string[];
  deniedRoots: DeniedRoot[];
  /** The command's own state files are here. Those of other commands, beside it, are closed. */
  stateDirectory?: string;
  allowOutboundNetwork: boolean;
}

interface SeatbeltProxy {
  /** Missing if only the relay needs a port. */
  port?: number;
  hostProgramRelayPort?: number;
  protectedSocketDirectory?: string;
}

export interface SeatbeltProfile {
  source: string;
  /** Holds the command-line arguments that define the profile's parameters. */
  parameters: string[];
}

export type SeatbeltCapabilities = Record<keyof typeof VZX_SEATBELT_OPTIONAL_RULES, boolean>;
export const ALL_SEATBELT_CAPABILITIES: SeatbeltCapabilities = {
  macSyscall: true,
  fsctlCasBsdflags: true,
};

/** Builds the profile for `sandbox-exec`. Later rules override earlier ones. */
export function buildVzxSeatbeltProfile(
  policy: SeatbeltPolicy,
  capabilities = ALL_SEATBELT_CAPABILITIES,
  proxy?: SeatbeltProxy,
): SeatbeltProfile {
  const parameters: string[] = [];
  const roots = [...policy.readRoots, ...policy.writeRoots.map((root) => root.path)];
  const isUnrestricted = policy.strictReadControl === false;
  const rules = [
    VZX_SEATBELT_BASE_POLICY,
    ...(capabilities.macSyscall ? [VZX_SEATBELT_OPTIONAL_RULES.macSyscall] : []),
    ...(capabilities.fsctlCasBsdflags ? [VZX_SEATBELT_OPTIONAL_RULES.fsctlCasBsdflags] : []),
    ...buildAncestorRules(
      isUnrestricted ? [] : roots.flatMap(listAncestors),
      'VZX_ANCESTOR',
      parameters,
    ),
    ...buildReadRules(policy, parameters),
    ...policy.writeRoots.flatMap((root, index) => buildWriteRule(root, index, parameters)),
    ...policy.protectedDirectoryAnchors.map((anchor, index) =>
      keepDirectory(define(parameters, `VZX_PROTECTED_ANCHOR_${index}`, anchor)),
    ),
    ...policy.deniedRoots.flatMap((root, index) =>
      buildDeniedRules(root, index, isUnrestricted, parameters),
    ),
    ...(policy.stateDirectory ? [buildForeignStateRule(policy.stateDirectory, parameters)] : []),
    ...(proxy?.port === undefined && policy.allowOutboundNetwork
      ? [VZX_SEATBELT_NETWORK_POLICY]
      : []),
    ...(proxy ? buildSeatbeltProxyRules(proxy) : []),
  ];
  return { source: `${rules.join('\n')}\n`, parameters };
}

function buildReadRules(policy: SeatbeltPolicy, parameters: string[]): string[] {
  if (policy.strictReadControl === false) return ['(allow file-read* file-test-existence)'];
  const roots = policy.readRoots.map((root, index) =>
    define(parameters, `VZX_READ_ROOT_${index}`, root),
  );
  const links = (policy.readableLinkPaths ?? []).map((link, index) =>
    define(parameters, `VZX_READ_LINK_${index}`, link),
  );
  return [
    ...roots.map(
      (root) => `(allow file-read* file-test-existence (literal ${root}) (subpath ${root}))`,
    ),
    ...links.map((link) => `(allow file-read* file-test-existence (literal ${link}))`),
  ];
}

function buildWriteRule(writeRoot: WriteRoot, index: number, parameters: string[]): string[] {
  const root = define(parameters, `VZX_WRITE_ROOT_${index}`, writeRoot.path);
  if (writeRoot.match === 'literal') {
    return [`(allow file-write* (literal ${root}))`, `(deny file-write-unlink (literal ${root}))`];
  }
  const excluded = writeRoot.protectedMetadataNames.map(
    (name) => `(regex #"^${escapePattern(writeRoot.path)}/(.*/)?${anyCase(name)}(/.*)?$")`,
  );
  return [`(allow file-write* ${except(`(subpath ${root})`, excluded)})`, keepDirectory(root)];
}

function buildDeniedRules(
  denied: DeniedRoot,
  index: number,
  isUnrestricted: boolean,
  parameters: string[],
): string[] {
  const name = `VZX_DENIED_ROOT_${index}`;
  const root = define(parameters, name, denied.path);
  const exceptions = denied.exceptions.map(
    (file, n) => `(subpath ${define(parameters, `${name}_EXCEPT_${n}`, file)})`,
  );
  const reading = isUnrestricted ? 'file-read* ' : 'file-read* file-test-existence ';
  const passages = denied.isReadable ? [] : denied.exceptions.flatMap(listAncestors);
  return [
    `(deny ${denied.isReadable ? '' : reading}file-write* ${except(`(subpath ${root})`, exceptions)})`,
    // Renaming a parent would move the root out from under the rule.
    `(deny file-write-unlink (path-ancestors ${root}))`,
    ...buildAncestorRules(passages, `${name}_ANCESTOR`, parameters),
  ];
}

/** Another shell's state holds its variables, and decides those of its next command, which may run on the host. */
function buildForeignStateRule(own: string, parameters: string[]): string {
  const prefix = escapePattern(path.join(path.dirname(own), stateDirectoryPrefix));
  const kept = `(subpath ${define(parameters, 'VZX_STATE_DIRECTORY', own)})`;
  return `(deny file-read* file-write* ${except(`(regex #"^${prefix}")`, [kept])})`;
}

function buildAncestorRules(directories: string[], name: string, parameters: string[]): string[] {
  return [...new Set(directories)].map(
    (directory, index) =>
      `(allow file-read-metadata file-test-existence (literal ${define(parameters, `${name}_${index}`, directory)}))`,
  );
}

function buildSeatbeltProxyRules({
  port,
  hostProgramRelayPort,
  protectedSocketDirectory,
}: SeatbeltProxy): string[] {
  const rules = [port, hostProgramRelayPort]
    .filter((open) => open !== undefined)
    .map((open) => `(allow network-outbound (remote ip "localhost:${open}"))`);
  if (!protectedSocketDirectory) return rules;
  const directory = JSON.stringify(protectedSocketDirectory);
  return [
    ...rules,
    `(deny file-write* (subpath ${directory}))`,
    `(deny file-write-unlink (path-ancestors ${directory}))`,
  ];
}

function keepDirectory(directory: string): string {
  return `(deny file-write-unlink (require-all (literal ${directory}) (vnode-type DIRECTORY)))`;
}

function except(filter: string, excluded: string[]): string {
  if (excluded.length === 0) return filter;
  return `(require-all ${filter} ${excluded.map((other) => `(require-not ${other})`).join(' ')})`;
}

/** Defines a parameter and returns its reference, so that no path is parsed as profile text. */
function define(parameters: string[], name: string, value: string): string {
  parameters.push(`-D${name}=${value}`);
  return `(param "${name}")`;
}

/** The file system of most Macs takes ".GIT" for the same name. */
function anyCase(name: string): string {
  return escapePattern(name).replaceAll(/[a-z]/g, (letter) => `[${letter.toUpperCase()}${letter}]`);
}

/** A quote would end the pattern and let a folder's name add rules, so it is matched as any character. */
function escapePattern(file: string): string {
  return file.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`).replaceAll('"', '.');
}
