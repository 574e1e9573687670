import { build, installPackages, unpackPackages } from './setup.mjs';

if (process.argv.includes('--unpack')) unpackPackages();
else if (process.argv.includes('--build')) build();
else installPackages();
