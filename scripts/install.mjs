import { installPackages, installTestPrograms, unpackPackages } from './setup.mjs';

if (process.argv.includes('--test-programs')) installTestPrograms();
else if (process.argv.includes('--unpack')) unpackPackages();
else installPackages();
