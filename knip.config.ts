import type { KnipConfig } from 'knip';

// A trailing "!" marks production code. `scripts/check-unused.ts` runs knip with and without the rest.
export default {
  entry: [
    'src/readers/main.ts!',
    'src/main/index.ts!',
    'src/main/**/*-worker.ts!',
    'src/main/lib/network/tls-trust-bootstrap.ts!',
    'src/main/lib/agent-engines/nuvik-code/program/main.ts!',
    'src/main/lib/app-connectors/browser-relay/native-host/host.ts!',
    'src/main/lib/updates/install/updater/main.ts!',
    'src/main/lib/app-connectors/desktop-control/client/client.ts!',
    'src/platform/app-runtime/{host/app-host,worker/{worker,debugger},workbench/worker,embedded-app/native-part}.ts!',
    'src/platform/audio/worker/{browser,thread}-worker.ts!',
    'src/renderer/platform/voice/capture/capture-processor.ts!',
    'src/renderer/bootstrap/main-window.tsx!',
    'src/renderer/features/viewers/document/frame/main.ts!',
    'src/renderer/platform/embedded-apps/page-sdk/main.ts!',
    'services/local-backend/index.ts!',
    'services/local-backend/task-runner/program/sandboxed-agent.ts!',
    'src/office/*/main.ts!',
    // Read by the compiler and by the migration generator rather than imported.
    'src/**/error-codes.ts!',
    'src/main/lib/**/schema.ts!',
    // Programs that tests start as child processes or install.
    'e2e/fixtures/*.{mjs,ts}',
    'src/main/lib/mcp/test/{doomed-application.ts,*.mjs}',
    'src/main/lib/app-connectors/worker-host/test/*.mjs',
    'src/main/lib/cli-connectors/*/test/*.mjs',
    'src/main/lib/apps/packages/store/test/doomed-writer.ts',
    'src/main/lib/embedded/workbenches/packages/test/killed-update.ts',
    'src/main/lib/data/db/test/crash-writer.ts',
    'src/main/lib/data-import/workflow/test/killed-import.ts',
    'src/main/lib/identity-claims/runtime/test/killed-claim.ts',
    'src/main/lib/data/messages/test/stream-writer.ts',
    'src/main/lib/host-tools/sandbox/test/doomed-application.ts',
    'services/local-backend/space-conversations/test/doomed-back-end.ts',
    'services/local-backend/task-runner/test/doomed-back-end.ts',
    'src/main/lib/system/test/doomed-application.ts',
    'src/main/lib/host-tools/vm/test/rirod.mjs',
    'src/platform/confined-worker/test/worker-program.ts',
    'src/renderer/platform/*/test/view-*-page.ts',
    'src/main/lib/agent-engines/acp/test/scripted-agent.mjs',
    'src/main/lib/agent-engines/local-inference/test/llama-server.mjs',
    'scripts/run.mjs',
    // The bench loads its chapters by name.
    'bench/*.ts',
  ],
  project: [
    '{src,services}/**/*.{ts,tsx,mjs,css}!',
    '!**/test/**!',
    '!**/test-*.ts!',
    '{e2e,bench,scripts}/**/*.{ts,mjs}',
  ],
  // Only the VM’s terminal on macOS loads it. It is not installed, because no VM ships yet.
  ignoreDependencies: [
    'node-pty',
    // The version of Node decides which of two packages with SQLite is loaded.
    'better-sqlite3-current',
  ],
  ignoreExportsUsedInFile: true,
} satisfies KnipConfig;
