// Fails when the migrations do not produce the tables that the `schema.ts` files describe.

import { readdirSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type * as DrizzleKit from 'drizzle-kit/api';
import { getMigrationsPath, readMigrations } from '#main/lib/data/db/migrations.ts';
import { findMigrationProblems } from './migration-problems.ts';

// The package's ES module build fails to load, because it calls `require`.
const kit = createRequire(import.meta.url)('drizzle-kit/api') as typeof DrizzleKit;

const root = path.resolve(import.meta.dirname, '../src/main/lib');
const schemaFiles = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter(
  (file) => path.basename(file) === 'schema.ts',
);
const tables: Record<string, unknown> = {};
for (const file of schemaFiles) {
  const exported = (await import(pathToFileURL(path.join(root, file)).href)) as object;
  for (const [name, value] of Object.entries(exported)) tables[`${file}:${name}`] = value;
}
const schemaStatements = await kit.generateSQLiteMigration(
  await kit.generateSQLiteDrizzleJson({}),
  await kit.generateSQLiteDrizzleJson(tables),
);

const problems = findMigrationProblems(schemaStatements, readMigrations(getMigrationsPath()));
if (problems.length > 0) {
  console.error(problems.join('\n'));
  console.error('\nAfter changing a schema.ts, run: npm run db:generate -- --name what_it_adds');
  process.exitCode = 1;
}
