import AppKit

// Prints, for each application, a line with its icon: ICON, its path and the PNG in base64, parted by tabs.
// With --default-folder-app first, DEFAULT names the application that opens folders.

func icon(of path: String) -> String {
  let size = NSSize(width: 64, height: 64)
  let picture = NSImage(size: size, flipped: false) { area in
    NSWorkspace.shared.icon(forFile: path).draw(in: area)
    return true
  }
  guard let tiff = picture.tiffRepresentation, let bitmap = NSBitmapImageRep(data: tiff),
    let png = bitmap.representation(using: .png, properties: [:]) else { return "" }
  return png.base64EncodedString()
}

for argument in CommandLine.arguments.dropFirst() {
  if argument == "--default-folder-app" {
    let path = NSWorkspace.shared.urlForApplication(toOpen: URL(fileURLWithPath: NSHomeDirectory(), isDirectory: true))?.path ?? ""
    print("DEFAULT\t\(path)\t\(path.isEmpty ? "" : icon(of: path))")
  } else {
    print("ICON\t\(argument)\t\(icon(of: argument))")
  }
}
