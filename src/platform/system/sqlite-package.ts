/**
 * The package with SQLite. The newer version brings its binaries for every system, and needs Node 22. The older one is
 * compiled when it is installed, which `scripts/setup.mjs` does for Node 20 alone.
 */
export const sqlitePackage =
  Number.parseInt(process.versions.node) < 22 ? 'better-sqlite3' : 'better-sqlite3-current';
