/*
 * Runs the conformance tests on the program in `claude-code.ts`.
 */
import { conform } from './conformance.ts';

await conform('claude-code');
