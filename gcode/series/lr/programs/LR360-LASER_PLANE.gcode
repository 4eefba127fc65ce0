# date=2024_03_05_14_07_09
# version=1.0.0
# algorithmVersion=1.0.0
# gc={"size":{"w":115,"h":115}}
# gc={"offset":{"x":0,"y":0}}
# gc={"start":{"x":0,"y":0.0000}}
# gc={"keys":["x","y"],"rm":1}
# timeConfig=
G90
G0 F3000
G4P1
M9064 B2
M9039 C2
# LR360 HEAD
G0 F180000
M4 S0
G1 F180000
G0 X0 Y0








# LR360 VECTOR HEAD
# motion_start
G104 P3
G21
G90
# blockConfig={"powerFactor": 0.5, "isVector": true, "crossDot": false} 
(cut.svg: power 500, speed 600, repeat 1)
G105
# LR360 VECTOR TAIL
# motion_end
# LR360 BITMAP HEAD
# motion_start

G90

G22
# blockConfig={"powerFactor":0.2,"overDist":0,"accel":5000,"density":10,"power":[0,200],"bitmapMode":"grayscale","crossDot":false,"startX":0,"isVector":false}
(fill.png: power 200, speed 4800, repeat 1)

# LR360 BITMAP TAIL
# motion_end
# LR360 BITMAP HEAD
# motion_start
G104 P2
G90

G21
# blockConfig={"powerFactor":0.6,"overDist":0,"accel":5000,"density":10,"power":[10,600],"bitmapMode":"grayscale","crossDot":false,"startX":0,"isVector":false}
(photo.png: power 600, speed 4800, repeat 1)
G105
# LR360 BITMAP TAIL
# motion_end
# END
# LR360 TAIL


G90
G0 S0
G1 F180000
M6 P1

--- framing

# LR360 HEAD
G0 F180000
M4 S0
G1 F180000
M114 S1








# LR360 VECTOR HEAD
# motion_start

G21
G90
# blockConfig={"powerFactor": 0.048, "isVector": true, "crossDot": false} 
(border.svg: power 48, speed 720000, repeat 1)

# LR360 VECTOR TAIL
# motion_end
# END
# LR360 TAIL


G90
G0 S0
G1 F180000
M6 P1
