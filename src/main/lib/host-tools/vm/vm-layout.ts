import { existsSync } from 'node:fs';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';

interface Options {
  platform: NodeJS.Platform;
  arch: string;
  isPackaged: boolean;
  dataDirectory: string;
  resourcesDirectory: string;
}

const diagnosticFileNames = [
  'boot-state.json',
  'guest-init-state.json',
  'boot-output.log',
  'vm-services.log',
  'gvproxy.log',
  'gvproxy-stderr.log',
  'rirod-service.log',
  'service-install.log',
  'jorl-install.log',
  'exec.log',
  'mcp.log',
  'port-forward.log',
  'run.log',
] as const;

/** Computes where the virtual machine's program and files are. It creates nothing. */
export class VmLayout {
  readonly platform: NodeJS.Platform;
  readonly arch: string;
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
    this.platform = options.platform;
    this.arch = options.arch;
  }

  get diskImageName(): string {
    return this.platform === 'win32' ? 'disk.vhdx' : 'disk.img';
  }

  getProgramPath(): string {
    const name = this.platform === 'win32' ? 'rirod.exe' : 'rirod';
    return path.join(this.#options.resourcesDirectory, 'vm', name);
  }

  /** Returns the VM workspace, which holds the installed image. */
  getVirtualhostDir(): string {
    return path.join(this.#options.dataDirectory, 'virtualhost');
  }

  getWorkspacePath(name: string): string {
    return path.join(this.getVirtualhostDir(), name);
  }

  getBootServicesDir(): string {
    return path.join(this.#options.dataDirectory, 'boot-services');
  }

  /** Returns the boot package that ships with the application. */
  getBundledBootDir(): string {
    const { isPackaged, resourcesDirectory } = this.#options;
    const specific = path.join(resourcesDirectory, `vm-boot-${this.arch}`);
    const hasSpecific = isPackaged && this.platform !== 'win32' && existsSync(specific);
    return hasSpecific ? specific : path.join(resourcesDirectory, 'vm-boot');
  }

  /** Returns the socket or named pipe that takes commands and task requests. */
  getExecSocketPath(): string {
    const { dataDirectory } = this.#options;
    if (this.platform !== 'win32') return path.join(dataDirectory, 'exec.sock');
    return `\\\\.\\pipe\\rirod-exec-${sha256Hex(dataDirectory).slice(0, 16)}`;
  }

  getLogDir(): string {
    return path.join(this.#options.dataDirectory, 'logs');
  }

  getLogPath(name: (typeof diagnosticFileNames)[number]): string {
    return path.join(this.getLogDir(), name);
  }

  /** Returns the diagnostic files that exist. */
  getDiagnosticFiles(): string[] {
    const files = diagnosticFileNames.map((name) => this.getLogPath(name));
    return files.filter((file) => existsSync(file));
  }
}
