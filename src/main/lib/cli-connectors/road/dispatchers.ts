import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { shimName } from '#main/lib/host-tools/registry/relay-protocol.ts';
import { replaceFileSync } from '#platform/system/replace-file.ts';
import { toShellPath } from '#platform/system/shell-paths.ts';
import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import type { CliCommand } from './transports.ts';

/** Keeps one script for each command in a directory on the path of the agent's shell. */
export class Dispatchers {
  readonly #directory: string;
  readonly #shim: string;
  readonly #platform: NodeJS.Platform;
  #deployed = '';

  constructor(directory: string, shim: string, platform: NodeJS.Platform) {
    this.#directory = directory;
    this.#shim = shim;
    this.#platform = platform;
  }

  /** Works synchronously, so that two commands cannot interfere with each other. */
  deploy(commands: readonly CliCommand[]): void {
    const shimPath = path.join(this.#directory, shimName);
    const key = commands.map(({ command, shimRoute }) => `${command}:${shimRoute}`).join(' ');
    if (key === this.#deployed && existsSync(shimPath)) return;
    mkdirSync(this.#directory, { recursive: true });
    const scripts = new Map([[shimName, readFileSync(this.#shim, 'utf8')]]);
    for (const { command, shimRoute, transport } of commands) {
      const words = [toShellPath(shimPath, this.#platform), ...(transport.route ? [command] : [])];
      scripts.set(
        command,
        [
          '#!/bin/sh',
          `export NKWORK_SHIM_ROUTE=${shimRoute}${transport.readsInput ? ' NKWORK_SHIM_INPUT=1' : ''}`,
          `exec ${words.map(quoteForBash).join(' ')} "$@"\n`,
        ].join('\n'),
      );
      if (this.#platform === 'win32') {
        scripts.set(`${command}.cmd`, buildWindowsCliDispatcher(command));
      }
    }
    for (const [name, script] of scripts) this.#write(name, script);
    for (const name of readdirSync(this.#directory)) {
      // A command that is gone must not hide another program of the same name.
      if (!scripts.has(name)) rmSync(path.join(this.#directory, name), { recursive: true });
    }
    this.#deployed = key;
  }

  /** Replaces the file in one step, because a shell may be reading it. */
  #write(name: string, script: string): void {
    replaceFileSync(path.join(this.#directory, name), script, { mode: 0o755 });
  }
}

/** Returns the script for programs that start the command without bash. Git's `sh.exe` is on the path of its shell. */
function buildWindowsCliDispatcher(command: string): string {
  const lines = [
    '@echo off',
    // An exclamation mark in an argument stays as it is.
    'setlocal DisableDelayedExpansion',
    'if not defined NKWORK_SHIM_PORT exit /b 1',
    `sh.exe "%~dp0${command}" %*`,
    'exit /b %ERRORLEVEL%',
  ];
  return lines.map((line) => `${line}\r\n`).join('');
}
