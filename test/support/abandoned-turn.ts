import type { HarnessProgram } from '../harnesses/program.ts';

/** Starts a turn that never ends and says so, for a test that kills this process in the middle of it. */
const [file, programName, modelUrl = ''] = process.argv.slice(2);
const { PROGRAMS }: { PROGRAMS: readonly HarnessProgram[] } = await import(`../harnesses/${file}.ts`);
const program = PROGRAMS.find(({ name }) => name === programName);
if (!program) throw new Error(`No program is called ${programName}`);
const home = program.open(modelUrl);
const agent = home.startDriver();
const sessionId = await agent.driver.createSession(home.project, 'Abandoned');
await agent.send(sessionId, 'Go on');
process.stdout.write(`${JSON.stringify({ pids: agent.pids, folder: home.folder })}\n`);
