import { config } from 'zod';
import '../../page-bridge/index.ts';

// Comes before all schemas: the policy of our pages forbids the code that zod would make from them.
config({ jitless: true });
