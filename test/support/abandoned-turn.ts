import { ClaudeHome } from './claude-home.ts';

/** Starts a turn that never ends and says so, for a test that kills this process in the middle of it. */
const [modelUrl = ''] = process.argv.slice(2);
const home = new ClaudeHome(modelUrl);
const claude = home.startDriver();
const sessionId = await claude.driver.createSession(home.project, 'Abandoned');
await claude.send(sessionId, 'Go on');
process.stdout.write(`${JSON.stringify({ sessionId, folder: home.folder })}\n`);
