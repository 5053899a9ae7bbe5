/**
 * Supplies the name, the summary and the full text of a guide to driving an Android device with
 * adb. All three are plain strings: nothing here runs a command or looks for a device, and the
 * reader is told to use a shell of its own. The text follows the order of the work, from finding
 * adb and fixing a serial through reading the tree and acting on it to checking the result. The
 * later commands rely on the serial picked early on, which they carry as the placeholder SERIAL.
 */
export const ADB_CAPABILITY_NAME = 'Android device control (adb)';

/**
 * The summary names the topics of the guide below in nearly the same order, so a section that is
 * added, dropped or changed there needs the same change here. Its last words, that it exposes no
 * tool, match the guide's opening statement that there is no operation to invoke.
 */
export const ADB_CAPABILITY_SUMMARY =
  'A playbook for driving an Android device or emulator: locating the adb program, picking a device serial, reading the uiautomator tree (and why a thin tree is not a platform limit), choosing a selector, how to tap and type with the field read back, proving that state survives a cold start, what a screenshot costs and when pixels beat the tree, logcat and dumpsys, how to build and install, and working on one target at a time; it exposes no tool.';

/**
 * This is a template literal, so each backtick in the text is escaped; a bare one would end the
 * string. The backslashes of the Windows path are doubled, since a single one before a letter
 * would be lost or read as an escape. Names such as $ANDROID_HOME stay as written because only a
 * dollar sign followed by a brace starts a substitution. Line breaks and the four leading spaces
 * belong to the text: in Markdown they make the commands code blocks, so the lines must not be
 * re-indented to suit the code around them.
 */
export const ADB_CAPABILITY_DOCS = `# Driving an Android device with adb

This is knowledge only: there is no operation to invoke. Run the commands with your own shell. If your environment has an Android or adb skill of its own, prefer it wherever the two differ.

## Find adb

Try \`command -v adb\`, then \`platform-tools/adb\` below \`$ANDROID_HOME\`, \`$ANDROID_SDK_ROOT\`, the \`sdk.dir\` of the project's \`local.properties\`, \`~/Android/Sdk\` (Linux), \`~/Library/Android/sdk\` (macOS) and \`%LOCALAPPDATA%\\Android\\Sdk\` (Windows). Use one copy throughout: a second version restarts the server that other programs share. Never run \`adb kill-server\` unasked.

## Pick a serial

\`adb devices -l\` lists the targets. Only the state \`device\` is usable; \`unauthorized\` needs the user to accept the prompt on the phone. With several and no hint, ask. Pass \`-s SERIAL\` to every command from then on. An emulator is ready when \`adb -s SERIAL shell getprop sys.boot_completed\` prints 1.

## Read the screen as a tree

    adb -s SERIAL shell uiautomator dump /data/local/tmp/ui.xml
    adb -s SERIAL exec-out cat /data/local/tmp/ui.xml

Filter it for \`text\`, \`content-desc\`, \`resource-id\` and \`bounds\` instead of printing it whole, and dump again after every action. "could not get idle state" means that something animates: wait and repeat.

A thin tree is not a limit of the platform. Compose, Flutter, React Native and web views all publish their accessibility tree; it is thin while the screen still loads, while a dialog or the keyboard covers it, or where the app gives its controls no labels. Check the front window with \`dumpsys window | grep mCurrentFocus\`, dump again, and add labels or test tags if the app is the one you are working on.

## Choose a selector

Prefer \`resource-id\`, then \`content-desc\`, then the exact \`text\`. If the match is not clickable, take its nearest clickable parent. Aim at the centre of its \`bounds\`. Never reuse coordinates after the screen changed, and never guess them.

## Tap, type, read back

    adb -s SERIAL shell input tap X Y
    adb -s SERIAL shell input text 'two%swords'
    adb -s SERIAL shell input swipe X1 Y1 X2 Y2 300
    adb -s SERIAL shell input keyevent KEYCODE_BACK

Tap a field and see that it has \`focused="true"\` before you type. A space is \`%s\`; quote twice what the device's shell would read; only ASCII arrives. These commands succeed whether or not anything happened, so dump the tree and read the field back: keyboards drop and correct characters.

## Prove that it survives a cold start

What the screen shows may live in memory only. Run \`adb -s SERIAL shell am force-stop PACKAGE\`, start it with \`am start -W -n PACKAGE/ACTIVITY\`, and read the value again. \`pm clear\` and uninstalling destroy the user's data: only when asked.

## Screenshots

\`adb -s SERIAL exec-out screencap -p > screen.png\`. A picture costs far more context than a filtered tree. Take one when the question is about pixels: layout, colour, clipping, a canvas, a map, a game or a video. Secure windows come out black.

## Logs and system services

Bound every read: \`adb -s SERIAL logcat -d -t 200 --pid=PID\` (the PID from \`shell pidof PACKAGE\`), and \`logcat -d -b crash\` after a crash. Without \`-d\` it never ends. \`dumpsys activity activities\`, \`dumpsys package PACKAGE\`, \`dumpsys meminfo PACKAGE\` and \`dumpsys notification\` say what the system knows; filter them too.

## Build and install

Build with the project's own wrapper, such as \`./gradlew assembleDebug\`, then \`adb -s SERIAL install -r APK\`. Gradle's install tasks reach every attached device unless \`ANDROID_SERIAL\` is set. \`INSTALL_FAILED_UPDATE_INCOMPATIBLE\` means another signature: ask before you uninstall. \`adb -s SERIAL reverse tcp:PORT tcp:PORT\` lets the device reach a local server.

## One target at a time

Finish and verify on one device before you turn to the next, never send input to one device from two places at once, and leave alone the emulators that you did not start. Say which serial you used.`;
