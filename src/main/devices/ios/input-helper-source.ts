/** A small program that reaches into the Simulator's windows. Compiled on the user's Mac when it is first needed. */
export const INPUT_HELPER_SOURCE = String.raw`
#import <AppKit/AppKit.h>
#import <ApplicationServices/ApplicationServices.h>
#import <Foundation/Foundation.h>
#include <math.h>
#include <unistd.h>

static NSString *const SIMULATOR = @"com.apple.iphonesimulator";

static void pause_ms(double ms) { usleep((useconds_t)(ms * 1000)); }

static int fail(const char *message) {
  fprintf(stderr, "%s\n", message);
  return 1;
}

static void mouse(CGEventType type, CGPoint at) {
  CGEventRef event = CGEventCreateMouseEvent(NULL, type, at, kCGMouseButtonLeft);
  CGEventSetIntegerValueField(event, kCGMouseEventClickState, 1);
  CGEventPost(kCGHIDEventTap, event);
  CFRelease(event);
}

static void press(CGPoint at, double ms) {
  mouse(kCGEventMouseMoved, at);
  pause_ms(20);
  mouse(kCGEventLeftMouseDown, at);
  pause_ms(ms);
  mouse(kCGEventLeftMouseUp, at);
}

static void drag(CGPoint from, CGPoint to, double ms) {
  const double step = 10;
  int steps = (int)fmax(2, ms / step);
  mouse(kCGEventMouseMoved, from);
  pause_ms(20);
  mouse(kCGEventLeftMouseDown, from);
  for (int index = 1; index <= steps; index++) {
    double part = (double)index / steps;
    pause_ms(ms / steps);
    mouse(kCGEventLeftMouseDragged, CGPointMake(from.x + (to.x - from.x) * part, from.y + (to.y - from.y) * part));
  }
  mouse(kCGEventLeftMouseUp, to);
}

static void key(CGKeyCode code, CGEventFlags flags) {
  for (int down = 1; down >= 0; down--) {
    CGEventRef event = CGEventCreateKeyboardEvent(NULL, code, down);
    CGEventSetFlags(event, flags);
    CGEventPost(kCGHIDEventTap, event);
    CFRelease(event);
    pause_ms(10);
  }
}

static void type_text(NSString *text) {
  [text enumerateSubstringsInRange:NSMakeRange(0, text.length)
                           options:NSStringEnumerationByComposedCharacterSequences
                        usingBlock:^(NSString *character, NSRange range, NSRange enclosing, BOOL *stop) {
    UniChar units[32];
    NSUInteger length = MIN(character.length, (NSUInteger)32);
    [character getCharacters:units range:NSMakeRange(0, length)];
    for (int down = 1; down >= 0; down--) {
      CGEventRef event = CGEventCreateKeyboardEvent(NULL, 0, down);
      CGEventKeyboardSetUnicodeString(event, length, units);
      CGEventPost(kCGHIDEventTap, event);
      CFRelease(event);
    }
    pause_ms(8);
  }];
}

static id attribute(AXUIElementRef element, CFStringRef name) {
  CFTypeRef value = NULL;
  return AXUIElementCopyAttributeValue(element, name, &value) == kAXErrorSuccess ? [(id)value autorelease] : nil;
}

static BOOL frame_of(AXUIElementRef element, CGRect *frame) {
  id position = attribute(element, kAXPositionAttribute);
  id size = attribute(element, kAXSizeAttribute);
  return position && size && AXValueGetValue((AXValueRef)position, kAXValueTypeCGPoint, &frame->origin) &&
         AXValueGetValue((AXValueRef)size, kAXValueTypeCGSize, &frame->size);
}

static BOOL print_screen(AXUIElementRef element, int depth) {
  CGRect frame;
  NSString *subrole = attribute(element, kAXSubroleAttribute);
  if ([subrole isEqual:@"iOSContentGroup"] && frame_of(element, &frame)) {
    printf("group\t%f\t%f\t%f\t%f\n", frame.origin.x, frame.origin.y, frame.size.width, frame.size.height);
    return YES;
  }
  if (depth == 0) return NO;
  for (id child in attribute(element, kAXChildrenAttribute))
    if (print_screen((AXUIElementRef)child, depth - 1)) return YES;
  return NO;
}

static int print_frame(pid_t pid) {
  AXUIElementRef program = AXUIElementCreateApplication(pid);
  id window = attribute(program, kAXFocusedWindowAttribute);
  if (!window) window = [attribute(program, kAXWindowsAttribute) firstObject];
  if (window) print_screen((AXUIElementRef)window, 6);
  CFRelease(program);
  return 0;
}

static int print_windows(void) {
  NSArray *windows = [(NSArray *)CGWindowListCopyWindowInfo(
      kCGWindowListOptionOnScreenOnly | kCGWindowListExcludeDesktopElements, kCGNullWindowID) autorelease];
  BOOL first = YES;
  for (NSDictionary *window in windows) {
    pid_t pid = [window[(id)kCGWindowOwnerPID] intValue];
    NSRunningApplication *program = [NSRunningApplication runningApplicationWithProcessIdentifier:pid];
    if (![program.bundleIdentifier isEqual:SIMULATOR] || [window[(id)kCGWindowLayer] intValue] != 0) continue;
    CGRect bounds;
    CGRectMakeWithDictionaryRepresentation((CFDictionaryRef)window[(id)kCGWindowBounds], &bounds);
    NSDictionary *line = @{
      @"id": window[(id)kCGWindowNumber],
      @"pid": @(pid),
      @"name": window[(id)kCGWindowName] ?: @"",
      @"x": @(bounds.origin.x),
      @"y": @(bounds.origin.y),
      @"w": @(bounds.size.width),
      @"h": @(bounds.size.height),
      @"front": @(first && program.active),
    };
    NSData *json = [NSJSONSerialization dataWithJSONObject:line options:0 error:nil];
    printf("%.*s\n", (int)json.length, (const char *)json.bytes);
    first = NO;
  }
  return 0;
}

static int activate(pid_t pid, NSString *name) {
  [[NSRunningApplication runningApplicationWithProcessIdentifier:pid]
      activateWithOptions:NSApplicationActivateIgnoringOtherApps];
  AXUIElementRef program = AXUIElementCreateApplication(pid);
  for (id window in attribute(program, kAXWindowsAttribute))
    if ([attribute((AXUIElementRef)window, kAXTitleAttribute) isEqual:name])
      AXUIElementPerformAction((AXUIElementRef)window, kAXRaiseAction);
  CFRelease(program);
  pause_ms(120);
  return 0;
}

int main(int count, const char **arguments) {
  @autoreleasepool {
    NSMutableArray<NSString *> *words = [NSMutableArray array];
    for (int index = 1; index < count; index++) [words addObject:@(arguments[index]) ?: @""];
    if (words.count == 0) return fail("No command was given");
    NSString *command = words[0];
    double numbers[5] = {0};
    for (NSUInteger index = 1; index < words.count && index <= 5; index++) numbers[index - 1] = words[index].doubleValue;
    CGPoint at = CGPointMake(numbers[0], numbers[1]);

    if ([command isEqual:@"list"]) return print_windows();
    if ([command isEqual:@"frame"] && count == 3) return print_frame((pid_t)numbers[0]);
    if ([command isEqual:@"activate"] && count == 4) return activate((pid_t)numbers[0], words[2]);
    if ([command isEqual:@"click"] && count == 4) return press(at, 40), 0;
    if ([command isEqual:@"press"] && count == 5) return press(at, numbers[2]), 0;
    if ([command isEqual:@"drag"] && count == 7) return drag(at, CGPointMake(numbers[2], numbers[3]), numbers[4]), 0;
    if ([command isEqual:@"type"] && count == 3) return type_text(words[1]), 0;
    if ([command isEqual:@"key"] && count == 3) return key((CGKeyCode)numbers[0], 0), 0;
    if ([command isEqual:@"menu-key"] && count == 4)
      return key((CGKeyCode)numbers[0], kCGEventFlagMaskCommand | (numbers[1] ? kCGEventFlagMaskShift : 0)), 0;
    if ([command isEqual:@"may-post"]) {
      NSDictionary *options = @{(id)kAXTrustedCheckOptionPrompt: @(count == 3)};
      printf("%s\n", AXIsProcessTrustedWithOptions((CFDictionaryRef)options) ? "yes" : "no");
      return 0;
    }
    if ([command isEqual:@"may-record"]) {
      BOOL allowed = CGPreflightScreenCaptureAccess() || (count == 3 && CGRequestScreenCaptureAccess());
      printf("%s\n", allowed ? "yes" : "no");
      return 0;
    }
    return fail("This command is not known");
  }
}
`;
