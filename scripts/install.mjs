import { installPackages, installTestPrograms } from './setup.mjs';

if (process.argv.includes('--test-programs')) installTestPrograms();
else installPackages();
