import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';

const module = `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE script:module PUBLIC "-//OpenOffice.org//DTD OfficeDocument 1.0//EN" "module.dtd">
<script:module xmlns:script="http://openoffice.org/2000/script" script:name="Review" script:language="StarBasic">
Sub Review(source, accepted, rejected)
  Settle(source, accepted, ".uno:AcceptAllTrackedChanges")
  Settle(source, rejected, ".uno:RejectAllTrackedChanges")
End Sub

Sub Settle(source, target, command)
  Dim load(0) As New com.sun.star.beans.PropertyValue
  load(0).Name = "Hidden"
  load(0).Value = True
  Dim save(0) As New com.sun.star.beans.PropertyValue
  save(0).Name = "FilterName"
  save(0).Value = "MS Word 2007 XML"
  document = StarDesktop.loadComponentFromURL(source, "_blank", 0, load())
  dispatcher = createUnoService("com.sun.star.frame.DispatchHelper")
  dispatcher.executeDispatch(document.CurrentController.Frame, command, "", 0, Array())
  document.storeToURL(target, save())
  document.close(True)
End Sub
</script:module>`;

const library = `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE library:library PUBLIC "-//OpenOffice.org//DTD OfficeDocument 1.0//EN" "library.dtd">
<library:library xmlns:library="http://openoffice.org/2000/library" library:name="Standard" library:readonly="false" library:passwordprotected="false">
<library:element library:name="Review"/>
</library:library>`;

const libraries = `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE library:libraries PUBLIC "-//OpenOffice.org//DTD OfficeDocument 1.0//EN" "libraries.dtd">
<library:libraries xmlns:library="http://openoffice.org/2000/library" xmlns:xlink="http://www.w3.org/1999/xlink">
<library:library library:name="Standard" xlink:href="$(USER)/basic/Standard/script.xlb/" xlink:type="simple" library:link="false"/>
</library:libraries>`;

/** Without it, the first start replaces the macros of a new profile. */
const settings = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
<item oor:path="/org.openoffice.Setup/Office"><prop oor:name="ooSetupInstCompleted" oor:op="fuse"><value>true</value></prop></item>
</oor:items>`;

/**
 * Makes a profile of LibreOffice with a macro that accepts all tracked changes of the first file in the second, and rejects
 * them in the third. Returns the arguments that run it. A running LibreOffice would not take macros from others.
 */
export function installReviewMacro(profile: string, files: string[]): string[] {
  const basic = path.join(profile, 'user/basic');
  mkdirSync(path.join(basic, 'Standard'), { recursive: true });
  writeFileSync(path.join(profile, 'user/registrymodifications.xcu'), settings);
  writeFileSync(path.join(basic, 'script.xlc'), libraries);
  writeFileSync(path.join(basic, 'Standard/script.xlb'), library);
  writeFileSync(path.join(basic, 'Standard/Review.xba'), module);
  const values = files.map((file) => `"${pathToFileURL(file).href}"`).join(',');
  return [
    `-env:UserInstallation=${pathToFileURL(profile).href}`,
    '--headless',
    '--norestore',
    `macro:///Standard.Review.Review(${values})`,
  ];
}
