import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { desktopEntryNames } from '#main/lib/desktop/deep-links/register-scheme.ts';

const name = 'nuvikwork';
const root = `/opt/${name}`;
const architectures: Readonly<Record<string, string>> = {
  x64: 'amd64',
  arm: 'armhf',
  ia32: 'i386',
};

/**
 * Writes a Debian package that installs a version for all users of a computer. The running application keeps its own
 * files: the package manager replaces those in `packaged`, and each version directory consists of links to them.
 */
export function writeDebianPackage(
  versionDirectory: string,
  { version, launcher, cfg }: { version: string; launcher: string; cfg: object },
  target: string,
): void {
  // Beside the version, its files can be linked.
  const tree = mkdtempSync(path.join(path.dirname(versionDirectory), '.deb-'));
  const write = (file: string, text: string, mode = 0o644): void => {
    const full = path.join(tree, file);
    mkdirSync(path.dirname(full), { recursive: true });
    writeFileSync(full, text, { mode });
  };
  try {
    const packaged = path.join(tree, root, 'packaged');
    mkdirSync(path.dirname(packaged), { recursive: true });
    run('cp', ['-al', versionDirectory, packaged]);
    cpSync(launcher, path.join(tree, root, name));
    chmodSync(path.join(tree, root, name), 0o755);
    write(`${root}/packaged.cfg`, `${JSON.stringify(cfg, null, 2)}\n`);
    mkdirSync(path.join(tree, 'usr/bin'), { recursive: true });
    symlinkSync(`${root}/${name}`, path.join(tree, 'usr/bin', name));
    write(`usr/share/applications/${name}.desktop`, createDesktopEntry());
    write(
      'DEBIAN/control',
      [
        `Package: ${name}`,
        `Version: ${version}`,
        `Architecture: ${architectures[process.arch] ?? process.arch}`,
        'Maintainer: NuvikWork',
        'Section: misc',
        'Priority: optional',
        'Description: Works with an AI agent on office tasks',
        '',
      ].join('\n'),
    );
    write('DEBIAN/postinst', createActivation(version), 0o755);
    write('DEBIAN/prerm', removal, 0o755);
    // Everybody who uses the computer reads the files, whatever the builder's umask is, and nobody changes them.
    run('chmod', ['-R', 'u=rwX,go=rX', tree]);
    // The strongest compression would take minutes.
    run('dpkg-deb', ['--root-owner-group', '-Zxz', '-z3', '--build', tree, target]);
  } finally {
    rmSync(tree, { recursive: true, force: true });
  }
}

function createDesktopEntry(): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    ...desktopEntryNames,
    `Icon=${root}/packaged/resources/icons/tray.png`,
    `Exec=${root}/${name} %u`,
    `StartupWMClass=${name}`,
    `MimeType=x-scheme-handler/${name};`,
    'Categories=Office;',
    '',
  ].join('\n');
}

/** Makes the version the current one, and deletes those that nobody runs. */
function createActivation(version: string): string {
  return `#!/bin/sh
set -e
[ "$1" = configure ] || exit 0
cd "\${DPKG_ROOT:-}${root}"
rm -rf .staging
cp -al packaged .staging
rm -rf '${version}'
mv .staging '${version}'
sync
cp packaged.cfg updater.cfg.tmp
mv updater.cfg.tmp updater.cfg
for directory in [0-9]*/; do
  [ "$directory" = '${version}/' ] && continue
  ls -l /proc/[0-9]*/exe 2>/dev/null | grep -qF "$PWD/$directory" || rm -rf "$directory"
done
`;
}

const removal = `#!/bin/sh
set -e
[ "$1" = remove ] || exit 0
cd "\${DPKG_ROOT:-}${root}"
rm -rf [0-9]*/ .staging updater.cfg
`;

function run(program: string, args: string[]): void {
  const { status, stderr, error } = spawnSync(program, args, { encoding: 'utf8' });
  if (status !== 0) throw new Error(`${program} failed: ${error?.message ?? stderr}`);
}
