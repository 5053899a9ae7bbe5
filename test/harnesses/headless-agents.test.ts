/*
 * Runs the shared suite on the programs named `headless-agents` and waits for it.
 */
import { conform } from './conformance.ts';

await conform('headless-agents');
