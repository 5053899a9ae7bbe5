import { PROGRAMS } from '../harness-conformance-programs.ts';

/** Starts a turn that never ends and says so, for a test that kills this process in the middle of it. */
const [programName, modelUrl = ''] = process.argv.slice(2);
const program = PROGRAMS.find(({ name }) => name === programName);
if (!program) throw new Error(`No program is called ${programName}`);
const home = program.open(modelUrl);
const agent = home.startDriver();
const sessionId = await agent.driver.createSession(home.project, 'Abandoned');
await agent.send(sessionId, 'Go on');
process.stdout.write(`${JSON.stringify({ pids: agent.pids, folder: home.folder })}\n`);
