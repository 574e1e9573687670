import { config } from 'zod/mini';
import '../../page-bridge/index.ts';

// This must run before any schema is used, because the content security policy forbids zod's generated code.
config({ jitless: true });
