/*
 * Runs the shared suite on the programs named `opencode` and waits for it.
 */
import { conform } from './conformance.ts';

await conform('opencode');
