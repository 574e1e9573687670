import { installPackages } from './setup.mjs';

installPackages();
