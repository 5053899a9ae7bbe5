/*
 * Runs the shared suite on the programs named `pi` and waits for it.
 */
import { conform } from './conformance.ts';

await conform('pi');
