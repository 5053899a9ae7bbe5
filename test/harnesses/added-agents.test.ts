/*
 * Runs the conformance tests on the programs in `added-agents.ts`.
 */
import { conform } from './conformance.ts';

await conform('added-agents');
